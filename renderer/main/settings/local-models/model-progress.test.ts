import { expect, it } from "vitest";
import {
  formatModelBytes,
  formatModelProgressLabel,
  normalizeModelProgress,
} from "./model-progress.ts";

it.each([
  [999, "999 B"],
  [1500, "1.5 KB"],
  [12_000_000, "12 MB"],
  [2_514_757_331, "2.5 GB"],
  [-1, "0 B"],
])("writes %d bytes as %s", (bytes, text) => {
  expect(formatModelBytes(bytes)).toBe(text);
});

it.each([
  ["downloading", 1_500_000, 3_000_000, 0, "Downloading 1.5 MB / 3.0 MB (50%)"],
  ["downloading", 4_000_000, 3_000_000, 0, "Downloading 3.0 MB / 3.0 MB (100%)"],
  ["downloading", 0, 0, 30, "Downloading…"],
  ["ready", 0, 0, 100, "Ready"],
  ["verifying", 3_000_000, 3_000_000, 100, "Verifying download…"],
] as const)(
  "tells how far it is: %s, %d of %d",
  (state, downloadedBytes, totalBytes, pct, text) => {
    const progress = normalizeModelProgress({ state, downloadedBytes, totalBytes, pct });
    expect(formatModelProgressLabel(progress)).toBe(text);
  },
);
