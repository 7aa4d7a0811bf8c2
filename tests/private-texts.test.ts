/*
 * Registers one private text and checks that findLeaks reports it reworded, shortened or quoted,
 * along with a mail address, but not loose words from it.
 */
import { inspect } from "node:util";
import { expect, it } from "vitest";
import { findLeaks, keepOutOfLogs } from "./harness/private-texts.ts";

it("finds private words however they are printed, and nothing else", () => {
  keepOutOfLogs("Ann's letter to nobody");
  const leaks = [
    inspect({ title: "Ann's letter to nobody" }),
    inspect({ title: "letter to nobody" }),
    JSON.stringify({ text: "Letter to nobody." }),
    "saved for ann@example.org",
  ];
  expect(findLeaks([...leaks, "a letter", "nobody to let"])).toEqual(leaks);
});
