import { expect, test } from "vitest";
import { StreamingMeetingAec } from "./streaming-meeting-aec.ts";

const FRAME = 1600;

/** White noise of the given RMS, the same for each seed. */
function noise(length: number, rms: number, seed: number): Float32Array {
  let state = seed;
  return Float32Array.from({ length }, () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return (state / 2 ** 30 - 1) * rms * Math.sqrt(3);
  });
}

function delay(samples: Float32Array, by: number): Float32Array {
  const delayed = new Float32Array(samples.length);
  delayed.set(samples.subarray(0, samples.length - by), by);
  return delayed;
}

const add = (a: Float32Array, b: Float32Array) => a.map((sample, i) => sample + (b[i] ?? 0));

const rms = (samples: Float32Array) =>
  Math.sqrt(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length);

function hear(aec: StreamingMeetingAec, mic: Float32Array, reference: Float32Array) {
  const cleaned = new Float32Array(mic.length);
  const frames = Array.from({ length: mic.length / FRAME }, (_, index) => {
    const start = index * FRAME;
    const frame = aec.processFrame(
      mic.subarray(start, start + FRAME),
      reference.subarray(start, start + FRAME),
    );
    cleaned.set(frame.cleanedMic, start);
    return frame;
  });
  return { cleaned, frames, diagnostics: frames.map((frame) => frame.diagnostics) };
}

test("an echo is found after a second of sound, and taken out", () => {
  const played = noise(40 * FRAME, 0.1, 1);
  const echo = delay(played, 640);
  const { cleaned, diagnostics } = hear(new StreamingMeetingAec(), echo, played);

  expect(diagnostics[8]).toMatchObject({ aecState: "calibrating", estimatedDelayMs: null });
  expect(diagnostics[9]).toMatchObject({ aecState: "active", estimatedDelayMs: 40 });
  expect(diagnostics[9]?.referenceCorrelation).toBeGreaterThan(0.95);
  // Until then a late echo looks like somebody speaking; the first frame begins with silence.
  expect(diagnostics[0]?.doubleTalkFrames).toBe(0);
  expect(diagnostics[8]?.doubleTalkFrames).toBe(8);
  expect(diagnostics.at(-1)?.doubleTalkFrames).toBe(8);
  expect(rms(cleaned.subarray(-FRAME))).toBeLessThan(0.01 * rms(echo));
});

test("pauses of the computer don't drown whoever speaks over it", () => {
  const aec = new StreamingMeetingAec();
  const played = noise(20 * FRAME, 0.1, 2);
  hear(aec, delay(played, 320), played);

  const voice = noise(20 * FRAME, 0.07, 3);
  const halting = noise(20 * FRAME, 0.05, 4).map((sample, i) =>
    i % 800 < 400 ? sample : sample / 200,
  );
  const { cleaned } = hear(aec, add(voice, delay(halting, 320)), halting);
  const distortion = add(
    cleaned,
    voice.map((sample) => -sample),
  );
  expect(rms(distortion)).toBeLessThan(0.5 * rms(voice));
});

test("without a delay to be found, only frames that look like echo become quieter", () => {
  const aec = new StreamingMeetingAec();
  const { diagnostics } = hear(aec, noise(60 * FRAME, 0.05, 5), noise(60 * FRAME, 0.1, 6));
  expect(diagnostics[9]?.aecState).toBe("calibrating");
  expect(diagnostics[9]?.estimatedDelayMs).not.toBeNull();
  expect(diagnostics[58]?.aecState).toBe("calibrating");
  expect(diagnostics[59]?.aecState).toBe("fallback");

  const played = noise(2 * FRAME, 0.1, 7);
  const echo = delay(played, aec.estimatedDelaySamples).subarray(FRAME);
  aec.processFrame(noise(FRAME, 0.05, 8), played.subarray(0, FRAME));
  const heardEcho = aec.processFrame(echo, played.subarray(FRAME));
  expect(rms(heardEcho.cleanedMic)).toBeCloseTo(0.125893 * rms(echo), 5);
  const voice = noise(FRAME, 0.1, 9);
  const heardVoice = aec.processFrame(voice, noise(FRAME, 0.1, 10));
  expect(heardVoice.cleanedMic).toEqual(voice);
  expect(heardVoice.diagnostics.fallbackFrames).toBe(1);
});

test("a silent computer leaves the microphone alone, and nothing to learn", () => {
  const voice = noise(20 * FRAME, 0.2, 11);
  const { cleaned, frames, diagnostics } = hear(
    new StreamingMeetingAec(),
    voice,
    new Float32Array(voice.length),
  );
  expect(cleaned).toEqual(voice);
  expect(frames[0]?.mixed).toEqual(voice.subarray(0, FRAME).map((sample) => sample / 2));
  expect(diagnostics.at(-1)).toMatchObject({ aecState: "calibrating", estimatedDelayMs: null });
});

test("the mix is kept within full scale, and what had to be cut is counted", () => {
  const { mixed, diagnostics } = new StreamingMeetingAec().processFrame(
    Float32Array.of(1, 1.5, -1.5),
    Float32Array.of(1, 1),
  );
  expect([...mixed]).toEqual([1, 1, -0.75]);
  expect(diagnostics.clippedSamples).toBe(1);
});
