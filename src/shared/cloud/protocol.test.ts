import { expect, test } from "vitest";
import { REALTIME_CLOSE, realtimeFallbackTrigger } from "./protocol.ts";

const connected = {
  disconnectedMs: null,
  closeCode: null,
  sinceStopMs: null,
  sinceAnswerMs: 0,
  audioMs: 60_000,
  unackedAudioMs: 0,
  canUpload: true,
  isOnline: true,
};
const dropped = { ...connected, disconnectedMs: 30_000, closeCode: 1006 };
const lastChance = { ...dropped, disconnectedMs: 19_000, sinceStopMs: 19_000, canUpload: false };

test.each([
  ["a long drop while the user speaks", dropped, null],
  ["a refused session while the user speaks", { ...dropped, closeCode: 4410 }, "session_lost"],
  ["a stop during a long drop", { ...dropped, sinceStopMs: 0 }, "connection_lost"],
  ["a stop during a short drop", { ...dropped, disconnectedMs: 4_000, sinceStopMs: 100 }, null],
  [
    "no way back after the stop",
    { ...dropped, disconnectedMs: 1_500, sinceStopMs: 1_500 },
    "connection_lost",
  ],
  ["a drop long after the stop", { ...dropped, disconnectedMs: 100, sinceStopMs: 9_000 }, null],
  ["a slow answer", { ...connected, sinceStopMs: 14_000, sinceAnswerMs: 14_000 }, null],
  ["a streaming answer", { ...connected, sinceStopMs: 60_000, sinceAnswerMs: 200 }, null],
  [
    "much audio still to send",
    { ...connected, sinceStopMs: 1_500, unackedAudioMs: 9_000 },
    "no_answer",
  ],
  ["little audio still to send", { ...connected, sinceStopMs: 9_000, unackedAudioMs: 7_000 }, null],
  ["a long drop when an upload has failed", { ...lastChance, sinceAnswerMs: 19_000 }, null],
  ["a while without any network", { ...lastChance, isOnline: false }, "connection_lost"],
  ["no way back in the end", { ...lastChance, sinceAnswerMs: 20_000 }, "no_answer"],
  ["no answer", { ...connected, sinceStopMs: 15_000, sinceAnswerMs: 15_000 }, "no_answer"],
  [
    "a refusal that a new connection has overcome",
    { ...connected, closeCode: REALTIME_CLOSE.audioGap },
    null,
  ],
])("uploads the audio instead, or not, after %s", (_name, link, trigger) => {
  expect(realtimeFallbackTrigger(link)).toBe(trigger);
});
