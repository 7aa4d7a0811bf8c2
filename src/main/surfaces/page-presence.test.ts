import { expect, it } from "vitest";
import * as presence from "./page-presence.ts";

const { doubtPage, reportPageGone, reportPageLoading, reportPageReady } = presence;

it("tells of each page once that it is there and once that it is lost, whatever ended it", () => {
  const happened: string[] = [];
  presence.onPageReady("engine", () => happened.push("ready"));
  presence.onPageLost("engine", (reason) => happened.push(reason));
  const reports: [report: () => void, expected: string[]][] = [
    [() => reportPageLoading("engine", "loading"), []],
    [() => reportPageReady("engine"), ["ready"]],
    [() => reportPageReady("engine"), []],
    // A crash, and the reload that follows it.
    [
      () => reportPageGone("engine", "render-process-gone:crashed"),
      ["render-process-gone:crashed"],
    ],
    [() => reportPageLoading("engine", "reload"), []],
    [() => reportPageLoading("engine", "loading"), []],
    [() => reportPageReady("engine"), ["ready"]],
    // A sleep, after which the page answers.
    [() => doubtPage("engine"), []],
    [() => reportPageReady("engine"), ["ready"]],
    // One after which it doesn't.
    [() => doubtPage("engine"), []],
    [() => reportPageLoading("engine", "reload"), ["reload"]],
    [() => doubtPage("engine"), []],
    // It takes with it what it was told while it loaded.
    [() => reportPageGone("engine", "closed"), ["closed"]],
    [() => reportPageReady("main"), []],
  ];
  for (const [report, expected] of reports) {
    happened.length = 0;
    report();
    expect(happened).toEqual(expected);
  }
});
