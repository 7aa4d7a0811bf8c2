import type { MeetingCaptureMode } from "../../../src/shared/settings/app-config.ts";
import { type EchoDiagnostics, StreamingMeetingAec } from "./streaming-meeting-aec.ts";

export const MEETING_PROCESSOR_NAME = "tovrin-meeting-audio-processor";
export const MEETING_PCM_SAMPLE_RATE = 16000;
export const MEETING_PCM_FRAME_SAMPLES = 1600;

export interface MeetingProcessorOptions {
  captureMode: MeetingCaptureMode;
  sampleRate: number;
  frameSamples: number;
}

export type MeetingAudioDiagnostics = { captureMode: MeetingCaptureMode } & EchoDiagnostics;

/** All sides of one frame cover the same stretch of time: signed 16-bit samples, one channel. */
export type MeetingFrameMessage = {
  type: "frame";
  captureMode: MeetingCaptureMode;
  mixed: ArrayBuffer;
  cleanedMic: ArrayBuffer;
  system: ArrayBuffer | null;
  diagnostics: MeetingAudioDiagnostics;
};

// What the audio thread offers.
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: unknown): void;

/**
 * Runs on the audio thread, which gets it as text: it must use no name from outside itself, and what
 * it needs of ours comes as an argument, since the build renames things.
 */
function registerMeetingProcessor(name: string, EchoCanceller: typeof StreamingMeetingAec): void {
  const NO_ECHO: EchoDiagnostics = {
    aecState: "inactive",
    estimatedDelayMs: null,
    referenceCorrelation: null,
    doubleTalkFrames: 0,
    fallbackFrames: 0,
    clippedSamples: 0,
  };

  function toPcm(samples: Float32Array, count: number): ArrayBuffer {
    const pcm = new Int16Array(count);
    for (let i = 0; i < count; i += 1) {
      const sample = Math.max(-1, Math.min(1, samples[i] || 0));
      pcm[i] = Math.round(sample * (sample < 0 ? 32768 : 32767));
    }
    return pcm.buffer;
  }

  class TovrinMeetingAudioProcessor extends AudioWorkletProcessor {
    readonly captureMode: MeetingCaptureMode;
    readonly frameSamples: number;
    readonly micBuffer: Float32Array;
    readonly systemBuffer: Float32Array;
    readonly aec: StreamingMeetingAec;
    writeIndex = 0;
    stopped = false;

    constructor({ processorOptions }: { processorOptions: MeetingProcessorOptions }) {
      super();
      const { captureMode, sampleRate, frameSamples } = processorOptions;
      this.captureMode = captureMode;
      this.frameSamples = frameSamples;
      this.micBuffer = new Float32Array(frameSamples);
      this.systemBuffer = new Float32Array(frameSamples);
      this.aec = new EchoCanceller({ sampleRate });
      this.port.onmessage = ({ data }) => {
        if (data?.type === "stop") this.flush();
      };
    }

    flush(): void {
      if (this.writeIndex > 0) this.emitFrame();
      this.stopped = true;
      this.port.postMessage({ type: "flushed" });
    }

    process(inputs: Float32Array[][]): boolean {
      if (this.stopped) return false;
      const mic = inputs[0]?.[0];
      const system = this.captureMode === "both" ? inputs[1]?.[0] : undefined;
      const length = Math.max(mic?.length ?? 0, system?.length ?? 0);
      for (let i = 0; i < length; i += 1) {
        this.micBuffer[this.writeIndex] = mic?.[i] ?? 0;
        this.systemBuffer[this.writeIndex] = system?.[i] ?? 0;
        this.writeIndex += 1;
        if (this.writeIndex === this.frameSamples) this.emitFrame();
      }
      return true;
    }

    emitFrame(): void {
      const { captureMode, micBuffer, systemBuffer, writeIndex: count } = this;
      const hasBoth = captureMode === "both";
      const heard = hasBoth ? this.aec.processFrame(micBuffer, systemBuffer) : null;
      const mixed = toPcm(heard?.mixed ?? micBuffer, count);
      const cleanedMic = toPcm(heard?.cleanedMic ?? micBuffer, count);
      const system = hasBoth ? toPcm(systemBuffer, count) : null;
      const diagnostics = { captureMode, ...(heard?.diagnostics ?? NO_ECHO) };
      const frame = { type: "frame", captureMode, mixed, cleanedMic, system, diagnostics };
      this.port.postMessage(frame, system ? [mixed, cleanedMic, system] : [mixed, cleanedMic]);
      micBuffer.fill(0);
      systemBuffer.fill(0);
      this.writeIndex = 0;
    }
  }

  registerProcessor(name, TovrinMeetingAudioProcessor);
}

/** Text, because a worklet is loaded from an address of its own, and an in-memory one works everywhere. */
export const MEETING_WORKLET_SOURCE = `(${registerMeetingProcessor})(${JSON.stringify(MEETING_PROCESSOR_NAME)}, ${StreamingMeetingAec});`;
