/*
 * Checks how losses stored for each source become the gaps of a finished meeting. The table counts
 * seconds from the start; they become clock times, go through `readStoredGaps`, and come back as
 * side, start and end.
 */
import { expect, test } from "vitest";
import { readStoredGaps } from "./transcript-gaps.ts";

const STARTED_AT = "2026-12-25T10:00:00.000Z";
/**
 * Ten minutes after the start, so a loss that never ended reads as ending at 600.
 */
const ENDED_AT = "2026-12-25T10:10:00.000Z";
const at = (seconds: number | null) =>
  seconds === null ? null : Date.parse(STARTED_AT) + seconds * 1000;
type Lost = [source: "mic" | "system", start: number, end: number | null];

// In the first case the starts lie 0.2 s apart and the ends 1.5 s, both within 3 s, so the two
// become one gap with the later start and the later end.
test.each<{ what: string; captureMode?: string; lost: Lost[]; gaps: unknown[][] }>([
  {
    what: "one failure of both sides is one gap",
    lost: [
      ["mic", 10, 52],
      ["system", 10.2, 53.5],
    ],
    gaps: [["all", 10.2, 53.5]],
  },
  {
    what: "two failures stay two, and a breath is none",
    lost: [
      ["mic", 10, 52],
      ["system", 30, 40],
      ["mic", 60, 60.4],
    ],
    gaps: [
      ["mic", 10, 52],
      ["system", 30, 40],
    ],
  },
  {
    what: "a device that is gone longer than its connection is one gap",
    lost: [
      ["mic", 10, 52],
      ["mic", 30, 40],
      ["mic", 51, 60],
    ],
    gaps: [["mic", 10, 60]],
  },
  {
    what: "one microphone hears everybody, and what lasted at the end lasted until then",
    captureMode: "microphone",
    lost: [["mic", 500, null]],
    gaps: [["all", 500, 600]],
  },
])("$what", ({ captureMode, lost, gaps }) => {
  const transcriptGaps = lost.map(([source, start, end]) => ({
    source,
    startedAtMs: at(start),
    endedAtMs: at(end),
  }));
  const diagnostics = { audio: { captureMode }, soniox: { transcriptGaps } };
  const read = readStoredGaps(diagnostics, STARTED_AT, ENDED_AT);
  expect(read.map(({ side, start, end }) => [side, start, end])).toEqual(gaps);
});

// The empty record has no start time and is dropped.
test("an older meeting has none", () => {
  expect(readStoredGaps(null, STARTED_AT, ENDED_AT)).toEqual([]);
  expect(readStoredGaps({ soniox: { transcriptGaps: [{}] } }, STARTED_AT, ENDED_AT)).toEqual([]);
});
