import { expect, it } from "vitest";
import { toDiagnosticsJson } from "./llm-diagnostics.ts";

const picture = `data:image/png;base64,${"A".repeat(3_000_000)}`;

it.each([
  ["a picture", picture, `[redacted data-url, length=${picture.length}]`],
  [
    "a picture among words",
    `see ${picture}.`,
    `see [redacted data-url, length=${picture.length}].`,
  ],
  ["bytes as text", "QUJD".repeat(200), "[redacted base64-like string, length=800]"],
  ["a long text", " x".repeat(1025), `${" x".repeat(1024)}... [truncated 2 chars]`],
  ["a long list", Array(26).fill(1), [...Array(24).fill(1), "[truncated array: 2 items omitted]"]],
  ["what lies deep", [[[[[[1, null]]]]]], [[[[[["[truncated: max depth reached]", null]]]]]]],
])("carries no more than a trace of %s", (_name, value, kept) => {
  expect(JSON.parse(toDiagnosticsJson(value))).toEqual(kept);
});

it("stays small", () => {
  const keys = Object.fromEntries(Array.from({ length: 42 }, (_, index) => [`key${index}`, index]));
  expect(JSON.parse(toDiagnosticsJson(keys))).toMatchObject({ key39: 39, __truncatedKeys: 2 });
  const wide = Array.from({ length: 24 }, () => "long ".repeat(400));
  expect(toDiagnosticsJson(wide)).toMatch(/^.{24576}\.\.\. \[truncated \d+ chars\]$/);
});
