import { expect, it } from "vitest";
import { parseJsonSafe } from "./parse-json-safe.ts";

it("reads JSON or null", () => {
  expect(["0", " ", "{", 4].map(parseJsonSafe)).toEqual([0, null, null, null]);
});
