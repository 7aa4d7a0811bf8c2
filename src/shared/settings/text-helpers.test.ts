/*
 * Pins down how the helpers treat blanks, extra slashes, a missing base and text that is no JSON.
 */
import { expect, it } from "vitest";
import { combineUrl, parseJsonSafe } from "./text-helpers.ts";

it.each([
  [" https://a.example// ", "v2/ai/text", "https://a.example/v2/ai/text"],
  ["https://a.example/", " ", "https://a.example"],
  [undefined, " /v1/account ", "/v1/account"],
])("joins %j and %j", (base, path, url) => {
  expect(combineUrl(base, path)).toBe(url);
});

it("reads JSON or null", () => {
  // 4 gives null although `JSON.parse` would accept it: only strings are read.
  expect(["0", " ", "{", 4].map(parseJsonSafe)).toEqual([0, null, null, null]);
});
