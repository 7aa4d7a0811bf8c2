import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createLiveMicrophoneLevelMonitor } from "./level-meter.ts";

let loudness = 0;
const stream = {} as MediaStream;
const node = { connect() {}, disconnect() {} };
const close = vi.fn(async () => {});

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal(
    "AudioContext",
    class {
      createMediaStreamSource = () => node;
      close = close;
    },
  );
  vi.stubGlobal(
    "AnalyserNode",
    class {
      fftSize = 1024;
      disconnect() {}
      getFloatTimeDomainData(samples: Float32Array) {
        if (loudness < 0) throw new Error("The graph broke.");
        samples.fill(loudness);
      }
    },
  );
  return () => vi.useRealTimers();
});
afterEach(() => vi.unstubAllGlobals());

test.each([
  { name: "silence is flat", frames: [0], level: 0, noiseFloor: 0.00249 },
  {
    name: "room noise hardly shows",
    frames: [0.0028],
    level: 0.0018824,
    noiseFloor: 0.0025012,
  },
  { name: "speech stands out", frames: [0.05], level: 0.29775375, noiseFloor: 0.0027375 },
  {
    name: "a shout fills the pill, and fades",
    frames: [1, 1, 0],
    level: 0.375375,
    noiseFloor: 0.0124003,
  },
])("$name", ({ frames, level, noiseFloor }) => {
  const levels: number[] = [];
  loudness = frames[0] ?? 0;
  const monitor = createLiveMicrophoneLevelMonitor(stream, {
    onLevel: (next) => levels.push(next),
  });
  for (const frame of frames.slice(1)) {
    loudness = frame;
    vi.advanceTimersByTime(40);
  }
  expect(levels).toHaveLength(frames.length);
  expect(levels.at(-1)).toBeCloseTo(level, 6);
  expect(monitor.snapshot().noiseFloor).toBeCloseTo(noiseFloor, 6);
  monitor.dispose();
});

test("a graph that breaks ends the measuring, and the meter says so", () => {
  loudness = 0.1;
  const onLevel = vi.fn();
  const monitor = createLiveMicrophoneLevelMonitor(stream, { onLevel });
  close.mockClear();
  loudness = -1;
  vi.advanceTimersByTime(1000);
  expect(monitor.snapshot()).toMatchObject({ failed: true, failureReason: "The graph broke." });
  expect([onLevel.mock.calls.length, close.mock.calls.length]).toEqual([1, 1]);
});
