/*
 * Pins the thresholds and rounding: 999,999 stays below the million branch and so reads 1000k.
 */
import { expect, it } from "vitest";
import { formatCompactCount } from "./format-compact-count.ts";

it.each([
  [-3, "0"],
  [Number.NaN, "0"],
  [9999, (9999).toLocaleString()],
  [12_345, "12k"],
  [999_999, "1000k"],
  [1_500_000, "1.5M"],
  [12_000_000, "12M"],
])("shortens %d to %s", (count, text) => {
  expect(formatCompactCount(count)).toBe(text);
});
