import { expect, test } from "vitest";
import { encodePcmChunksToWavBytes } from "../../../src/shared/audio/pcm-wav.ts";
import { createRealtimePcmRecorder } from "./pcm-recorder.ts";
import { REALTIME_PCM_WORKLET_SOURCE } from "./pcm-worklet-source.ts";

interface Processor {
  port: { onmessage: (message: { data: unknown }) => void };
  process(inputs: Float32Array[][]): boolean;
}

/** Runs the worklet's own text, with the graph at the given rate. */
function loadProcessor(graphRate: number, processorOptions: Record<string, number>) {
  const messages: (number[] | string)[] = [];
  const postMessage = ({ type, audio }: { type: string; audio?: ArrayBuffer }) =>
    messages.push(audio ? [...new Int16Array(audio)] : type);
  class AudioWorkletProcessor {
    port = { postMessage };
  }
  let Processor: new (options: object) => Processor = Object as never;
  const register = (_name: string, processor: typeof Processor) => {
    Processor = processor;
  };
  new Function(
    "AudioWorkletProcessor",
    "registerProcessor",
    "sampleRate",
    REALTIME_PCM_WORKLET_SOURCE,
  )(AudioWorkletProcessor, register, graphRate);
  return { messages, processor: new Processor({ processorOptions }) };
}

test("the first sound is told, full chunks go out as they fill, and a stop sends the rest", () => {
  const { messages, processor } = loadProcessor(16000, {
    targetSampleRate: 16000,
    chunkDurationMs: 0.25,
  });
  processor.process([[]]);
  expect(messages).toEqual([]);
  processor.process([[Float32Array.of(1.5, 1, -1, 0.5, -0.5, Number.NaN)]]);
  expect(messages).toEqual(["hearing", [32767, 32767, -32768, 16383]]);
  processor.port.onmessage({ data: { type: "stop" } });
  expect(processor.process([[Float32Array.of(1, 1, 1, 1)]])).toBe(false);
  expect(messages.slice(2)).toEqual([[-16384, 0], "flushed"]);
});

test("channels are averaged, and a graph that runs faster is averaged down", () => {
  const { messages, processor } = loadProcessor(48000, {
    targetSampleRate: 16000,
    chunkDurationMs: 0.125,
  });
  const left = Float32Array.of(1, 1, 1, 0.5, 0.5, 0.5);
  const right = Float32Array.of(0, 0, 0, 0.5, 0.5, 0.5);
  processor.process([[left, right]]);
  processor.process([]);
  processor.port.onmessage({ data: { type: "stop" } });
  expect(messages).toEqual(["hearing", [16383, 16383], "flushed"]);
});

test("a dead microphone is named before any audio graph exists", async () => {
  const track = { readyState: "ended" };
  const stream = { getAudioTracks: () => [track] } as unknown as MediaStream;
  await expect(createRealtimePcmRecorder(stream)).rejects.toThrow(
    "Media stream audio track is not live (states: ended).",
  );
  await expect(createRealtimePcmRecorder([])).rejects.toThrow(
    "At least one media stream is required for realtime PCM capture.",
  );
});

test("chunks become a WAV file", () => {
  const wav = encodePcmChunksToWavBytes([
    Uint8Array.of(1, 2),
    new Uint8Array(0),
    Uint8Array.of(3, 4),
  ]);
  const header = new DataView((wav ?? new Uint8Array(44)).buffer);
  expect(new TextDecoder("latin1").decode(wav?.subarray(0, 16))).toBe("RIFF(\0\0\0WAVEfmt ");
  expect([24, 28, 40].map((offset) => header.getUint32(offset, true))).toEqual([16000, 32000, 4]);
  expect([...(wav?.subarray(44) ?? [])]).toEqual([1, 2, 3, 4]);
  expect(encodePcmChunksToWavBytes([new Uint8Array(0)])).toBeNull();
});
