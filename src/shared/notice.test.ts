import { expect, it, vi } from "vitest";
import { createNotice } from "./notice.ts";

it("reaches each listener once, whatever the others do meanwhile", () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const notice = createNotice<string>("Test");
  const heard: string[] = [];
  const last = (text: string) => heard.push(`last ${text}`);
  const stopFirst = notice.subscribe((text) => {
    heard.push(`first ${text}`);
    stopFirst();
    stopLast();
    throw new Error("broken");
  });
  notice.subscribe(last);
  const stopLast = notice.subscribe(last);

  notice.emit("a");
  notice.emit("b");
  expect(heard).toEqual(["first a", "last a"]);
  expect(log.mock.calls).toEqual([["Test listener failed:", "broken"]]);
  log.mockRestore();
});
