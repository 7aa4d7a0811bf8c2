import {
  type Pcm16Chunk,
  REALTIME_PCM_BITS_PER_SAMPLE,
  REALTIME_PCM_CHANNEL_COUNT,
  REALTIME_PCM_SAMPLE_RATE,
  type RealtimePcmSampleRate,
  WAV_HEADER_BYTES,
  writeWavHeader,
} from "../../../src/shared/audio/pcm-wav.ts";
import { createRealtimePcmRecorder, type RealtimePcmRecorder } from "../audio/pcm-recorder.ts";
import { Pcm16StreamingResampler } from "../audio/pcm16-resampler.ts";

const WAV_FORMAT = {
  channelCount: REALTIME_PCM_CHANNEL_COUNT,
  bitsPerSample: REALTIME_PCM_BITS_PER_SAMPLE,
};
const REMEMBERED_RATE_KEY = "tovrin.cloud.captureSampleRate";

/** Capture begins before the service has named its rate; what it named last time is the best guess. */
function getRememberedRate(): RealtimePcmSampleRate {
  try {
    return localStorage.getItem(REMEMBERED_RATE_KEY) === "24000"
      ? 24_000
      : REALTIME_PCM_SAMPLE_RATE;
  } catch {
    return REALTIME_PCM_SAMPLE_RATE;
  }
}

function rememberRate(sampleRate: RealtimePcmSampleRate): void {
  try {
    localStorage.setItem(REMEMBERED_RATE_KEY, String(sampleRate));
  } catch {
    // The next recording is resampled once more.
  }
}

export interface CloudCapture {
  readonly sampleRate: RealtimePcmSampleRate;
  /** Everything captured so far. */
  readonly sound: readonly Pcm16Chunk[];
  /** Takes the microphone while it is still being opened. */
  start(stream: Promise<MediaStream>): Promise<void>;
  /** Hands over everything captured so far and from now on, at the rate that the receiver wants. */
  connect(sampleRate: RealtimePcmSampleRate, receive: (chunk: Pcm16Chunk) => void): void;
  /** Resolves when the last sample has been handed over. */
  stop(): Promise<void>;
  dispose(): void;
  toWav(): Blob;
}

/**
 * The microphone as PCM, kept whole: for the live connection, for an upload, and for history.
 * `onSound` hears each piece, whether anybody is connected or not.
 */
export function createCloudCapture(
  onSound: (audio: Pcm16Chunk, sampleRate: RealtimePcmSampleRate) => void = () => {},
): CloudCapture {
  const sampleRate = getRememberedRate();
  const chunks: Pcm16Chunk[] = [];
  let recorder: RealtimePcmRecorder | null = null;
  let receive: ((chunk: Pcm16Chunk) => void) | null = null;
  let resampler: Pcm16StreamingResampler | null = null;
  let isDisposed = false;
  const disposed = Promise.withResolvers<void>();

  function handOver(chunk: Pcm16Chunk): void {
    receive?.(resampler ? resampler.push(chunk) : chunk);
  }

  function onChunk(chunk: Pcm16Chunk): void {
    chunks.push(chunk);
    onSound(chunk, sampleRate);
    handOver(chunk);
  }

  function dispose(): void {
    isDisposed = true;
    disposed.resolve();
    receive = null;
    void recorder?.dispose();
    recorder = null;
  }

  async function openRecorder(stream: Promise<MediaStream>): Promise<void> {
    const created = await createRealtimePcmRecorder(stream, { sampleRate, onChunk });
    if (isDisposed) {
      await created.dispose();
      return;
    }
    recorder = created;
    await created.start();
  }

  return {
    sampleRate,
    sound: chunks,
    // An audio graph can take seconds to open, and a cancel must not wait for it.
    start: (stream) => Promise.race([openRecorder(stream), disposed.promise]),
    connect(wantedRate, receiver) {
      rememberRate(wantedRate);
      receive = receiver;
      resampler =
        wantedRate === sampleRate ? null : new Pcm16StreamingResampler(sampleRate, wantedRate);
      for (const chunk of chunks) handOver(chunk);
    },
    async stop() {
      // A recorder that does not flush in time has handed over all but its last piece.
      await recorder?.stop().catch(() => {});
      recorder = null;
      if (resampler) receive?.(resampler.flush());
    },
    dispose,
    toWav() {
      const dataBytes = chunks.reduce((total, chunk) => total + chunk.length, 0);
      if (dataBytes === 0) return new Blob([], { type: "audio/wav" });
      const header = new Uint8Array(WAV_HEADER_BYTES);
      writeWavHeader(new DataView(header.buffer), { ...WAV_FORMAT, sampleRate, dataBytes });
      // Put together by the browser: an hour of sound would have to be copied here first.
      return new Blob([header, ...chunks], { type: "audio/wav" });
    },
  };
}
