import { expect, test } from "vitest";
import { Pcm16StreamingResampler, resamplePcm16Chunks } from "./pcm16-resampler.ts";

const toBytes = (samples: number[]) => new Uint8Array(Int16Array.from(samples).buffer);
const toSamples = (bytes: Uint8Array) => [...new Int16Array(new Uint8Array(bytes).buffer)];

test.each([
  { from: 24000, to: 16000, pushes: [[0, 100, 200, 300, 400, 500]], out: [[0, 150, 300, 450], []] },
  {
    from: 24000,
    to: 16000,
    pushes: [
      [1, 2, 3, 4],
      [5, 6, 7],
    ],
    out: [[1, 3], [4, 6], [7]],
  },
  { from: 16000, to: 24000, pushes: [[1000, 0, 1000]], out: [[1000, 333, 333], [1000]] },
  { from: 16000, to: 24000, pushes: [[0, 300, 600, 900]], out: [[0, 200, 400, 600, 800], []] },
  { from: 16000, to: 16000, pushes: [[7], [8, -9]], out: [[], [7, 8], [-9]] },
  { from: 24000, to: 16000, pushes: [[0, -1, -2]], out: [[0, -1], []] },
])("$from to $to Hz turns $pushes into $out", ({ from, to, pushes, out }) => {
  const resampler = new Pcm16StreamingResampler(from, to);
  const produced = pushes.map((push) => toSamples(resampler.push(toBytes(push))));
  expect([...produced, toSamples(resampler.flush())]).toEqual(out);
  expect(resampler.flush()).toHaveLength(0);
  expect(() => resampler.push(toBytes([1]))).toThrow("PCM resampler is already flushed.");
});

test("the cuts between blocks leave no mark", () => {
  const samples = Array.from({ length: 4000 }, (_, i) => Math.round(20000 * Math.sin(i / 9)));
  const whole = resamplePcm16Chunks([toBytes(samples)], 24000, 16000).flatMap(toSamples);
  const blocks = [];
  for (let at = 0, size = 1; at < samples.length; at += size, size = (size * 7) % 97) {
    blocks.push(toBytes(samples.slice(at, at + size)));
  }
  expect(resamplePcm16Chunks(blocks, 24000, 16000).flatMap(toSamples)).toEqual(whole);
});

test("a half sample at the end of a block is dropped, an unknown rate refused", () => {
  const resampler = new Pcm16StreamingResampler(16000, 16000);
  resampler.push(new Uint8Array([1, 0, 2, 0, 99]));
  expect(toSamples(resampler.flush())).toEqual([2]);
  expect(() => new Pcm16StreamingResampler(16000, 48000)).toThrow(
    "Unsupported PCM sample rate '48000'.",
  );
});
