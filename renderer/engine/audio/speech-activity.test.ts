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

// In thousandths, each for 50 ms, as a browser recorded them from a headset that had to connect first.
const OPENING = [...Array(12).fill(0), 2.8, 3.5, 4.2, 4, 0.1, 0.1, 0.1, 0.1];
test.each([
  { name: "a whispered yes", levels: [1, 3, 1.1, 0.3, 2.5, 5.8, 5.6, 1.8, 0, 0], isVoice: true },
  { name: "nobody", levels: [0.1, 0.1, 0, 0, 0, 0, 0, 0], isVoice: false },
  { name: "typing", levels: [0.1, 36.2, 24.4, 1.5, 24.4, 25.8, 0.2, 0], isVoice: false },
  {
    name: "a fan",
    levels: [8.5, 8, 8.2, 8.5, 8.1, 8.3, 8.2, 8.4, 8.1, 8.3, 8, 8.2],
    isVoice: false,
  },
  {
    name: "a fan, by a slip of the key,",
    opening: [0, 8, 8.2, 8.5, 8.1],
    levels: [],
    isVoice: false,
  },
])("$name was recorded", ({ opening = OPENING, levels, isVoice }) => {
  const sampleRate = 16_000;
  const samples = [...opening, ...levels].flatMap((level) =>
    Array(sampleRate / 20).fill(Math.round((level / 1000) * 2 ** 15)),
  );
  const monitor = createLiveSpeechActivityMonitor(null);
  monitor.hearRecorded([new Uint8Array(Int16Array.from(samples).buffer)], sampleRate);
  expect(monitor.hasSpeech()).toBe(isVoice);
});
