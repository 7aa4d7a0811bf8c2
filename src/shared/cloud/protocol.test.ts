import { expect, test } from "vitest";
import { REALTIME_CLOSE, realtimeFallbackTrigger } from "./protocol.ts";

const connected = { disconnectedMs: null, closeCode: null, sinceStopMs: null, sinceAnswerMs: 0 };
const dropped = { ...connected, disconnectedMs: 30_000, closeCode: 1006 };

test.each([
  ["a long drop while the user speaks", dropped, null],
  ["a refused session while the user speaks", { ...dropped, closeCode: 4410 }, "session_lost"],
  ["a stop during a long drop", { ...dropped, sinceStopMs: 100 }, null],
  ["no way back after the stop", { ...dropped, sinceStopMs: 1_500 }, "connection_lost"],
  ["a drop long after the stop", { ...dropped, disconnectedMs: 100, sinceStopMs: 9_000 }, null],
  ["a slow answer", { ...connected, sinceStopMs: 14_000, sinceAnswerMs: 14_000 }, null],
  ["a streaming answer", { ...connected, sinceStopMs: 60_000, sinceAnswerMs: 200 }, null],
  ["no answer", { ...connected, sinceStopMs: 15_000, sinceAnswerMs: 15_000 }, "no_answer"],
  [
    "a refusal that a new connection has overcome",
    { ...connected, closeCode: REALTIME_CLOSE.audioGap },
    null,
  ],
])("uploads the audio instead, or not, after %s", (_name, link, trigger) => {
  expect(realtimeFallbackTrigger(link)).toBe(trigger);
});
