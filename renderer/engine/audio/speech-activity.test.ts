import { expect, test } from "vitest";
import {
  consumeSpeechActivityFrame,
  createLiveSpeechActivityMonitor,
  createSpeechActivityState,
} from "./speech-activity.ts";

test.each([
  {
    name: "quiet, then loud",
    frames: [0, 0.005, 0.005, 0.02, 0.02, 0.02],
    heardAt: 6,
    floor: 0.005,
  },
  {
    name: "a quiet frame breaks the run",
    frames: [0.01, 0.011, 0.02, 0.03, 0.01, 0.03, 0.03, 0.03],
    heardAt: 8,
    floor: 0.01114893,
  },
  { name: "exactly the threshold counts", frames: [0.012, 0.012, 0.012], heardAt: 3, floor: 0 },
  { name: "steady noise is no speech", frames: Array(50).fill(0.0119), heardAt: 0, floor: 0.0119 },
  { name: "broken frames are silence", frames: [Number.NaN, -1, 0], heardAt: 0, floor: 0 },
])("$name", ({ frames, heardAt, floor }) => {
  const state = createSpeechActivityState();
  const steps = frames.map((rms) => consumeSpeechActivityFrame(state, rms));
  expect(steps.findIndex((step) => step.speechDetected) + 1).toBe(heardAt);
  expect(state.noiseFloor).toBeCloseTo(floor, 6);
});

test("a monitor that could not listen never claims silence", () => {
  const monitor = createLiveSpeechActivityMonitor(null);
  expect(monitor.canDetermineSilence()).toBe(false);
  expect(monitor.snapshot()).toMatchObject({
    supported: false,
    failed: false,
    failureReason: "No media stream available.",
  });
});

test.each([
  { name: "a whisper", levels: [0, 0.003, 0.0001, 0.005, 0.009, 0.007, 0.0002], isVoice: true },
  // As recorded: the microphone opens, somebody types.
  {
    name: "an empty room",
    levels: [0.0005, 0.0034, 0.004, 0.0025, 0.0001, 0.0375, 0.0322],
    isVoice: false,
  },
  { name: "a fan", levels: [0.004, 0.0085, 0.008, 0.0082, 0.0085, 0.0081, 0.0083], isVoice: false },
])("$name was recorded", ({ levels, isVoice }) => {
  const sampleRate = 16_000;
  const samples = levels.flatMap((rms) => Array(sampleRate / 20).fill(Math.round(rms * 2 ** 15)));
  const monitor = createLiveSpeechActivityMonitor(null);
  monitor.hearRecorded([new Uint8Array(Int16Array.from(samples).buffer)], sampleRate);
  expect(monitor.hasSpeech()).toBe(isVoice);
});
