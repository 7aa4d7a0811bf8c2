import { expect, test } from "vitest";
import type { MeetingCaptureMode } from "../../../src/shared/settings/app-config.ts";
import { MEETING_WORKLET_SOURCE, type MeetingFrameMessage } from "./meeting-audio-worklet.ts";

interface Processor {
  port: { onmessage: (message: { data: unknown }) => void };
  process(inputs: Float32Array[][]): boolean;
}

/** Runs the worklet's own text, where only its own names exist. */
function loadProcessor(captureMode: MeetingCaptureMode, frameSamples = 1600) {
  const messages: (MeetingFrameMessage | { type: "flushed" })[] = [];
  class AudioWorkletProcessor {
    port = { postMessage: (message: MeetingFrameMessage) => messages.push(message) };
  }
  let Processor: new (options: object) => Processor = Object as never;
  new Function("AudioWorkletProcessor", "registerProcessor", MEETING_WORKLET_SOURCE)(
    AudioWorkletProcessor,
    (_name: string, processor: typeof Processor) => {
      Processor = processor;
    },
  );
  const processorOptions = { captureMode, sampleRate: 16000, frameSamples };
  const processor = new Processor({ processorOptions });
  return {
    hear: (...inputs: Float32Array[][]) => processor.process(inputs),
    stop: () => processor.port.onmessage({ data: { type: "stop" } }),
    frames: () => messages.filter((message) => message.type === "frame"),
    last: () => messages.at(-1)?.type,
  };
}

const samplesOf = (pcm: ArrayBuffer | null | undefined) => pcm && [...new Int16Array(pcm)];

test.each([
  { samples: 4000, lengths: [1600, 1600, 800] },
  { samples: 3200, lengths: [1600, 1600] },
])("$samples samples and a stop give frames of $lengths", ({ samples, lengths }) => {
  const worklet = loadProcessor("both");
  for (let block = 0; block < samples; block += 400) {
    worklet.hear([new Float32Array(400)], [new Float32Array(400)]);
  }
  worklet.stop();
  expect(worklet.frames().map(({ mixed }) => mixed.byteLength / 2)).toEqual(lengths);
  expect(worklet.last()).toBe("flushed");
  expect(worklet.hear([new Float32Array(400)], [])).toBe(false);
});

test("one microphone goes out twice, rounded, without a system side", () => {
  const worklet = loadProcessor("microphone", 6);
  worklet.hear([Float32Array.of(1.5, 1, 0.5, -0.5, -1, -1.5)]);
  const [frame] = worklet.frames();
  const heard = [32767, 32767, 16384, -16384, -32768, -32768];
  expect(samplesOf(frame?.cleanedMic)).toEqual(heard);
  expect(samplesOf(frame?.mixed)).toEqual(heard);
  expect(frame?.mixed).not.toBe(frame?.cleanedMic);
  expect(frame?.system).toBeNull();
  expect(frame?.diagnostics).toMatchObject({ captureMode: "microphone", aecState: "inactive" });
});

test("a computer that plays nothing is silence, not a missing frame", () => {
  const worklet = loadProcessor("both", 2);
  worklet.hear([Float32Array.of(0.5, 0.5)], []);
  const [frame] = worklet.frames();
  expect(samplesOf(frame?.system)).toEqual([0, 0]);
  expect(samplesOf(frame?.cleanedMic)).toEqual([16384, 16384]);
  expect(samplesOf(frame?.mixed)).toEqual([8192, 8192]);
});
