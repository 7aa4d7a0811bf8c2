import type { LocalSpeechFigures, LocalSpeechQueue } from "../../shared/models/local-speech.ts";
import type { PersistentJsonHelper } from "../native/persistent-json-helper.ts";
import type { RealtimeModelConfig } from "./realtime-model-config.ts";

const SAMPLE_RATE_HZ = 16_000;
const BYTES_PER_SAMPLE = 2;
const MAX_QUEUED_AUDIO_MS = 60_000;
const AUDIO_DRAIN_TIMEOUT_MS = 120_000;

type Chunk = { sequence: number; bytes: Uint8Array; samples: number };
type IdleWaiter = PromiseWithResolvers<void>;

/** The helper's word that it has taken a chunk, with its running figures. */
type AudioAcknowledgement = {
  sequence?: unknown;
  receivedSamples?: unknown;
  inferredSamples?: unknown;
  cumulativeStreamingInferenceMs?: unknown;
  streamingFrameCount?: unknown;
  maxFrameInferenceMs?: unknown;
};

type SessionFigures = Omit<
  LocalSpeechFigures,
  "nativePartialFrameInferenceMs" | "nativeSilenceFlushInferenceMs"
>;

let systemResumedAtMs: number | null = null;

export function markSystemResume(atMs: number): void {
  systemResumedAtMs = atMs;
}

const toMs = (samples: number) => Math.round((samples / SAMPLE_RATE_HZ) * 1000);
const toCount = (value: unknown) => Math.max(0, Number(value) || 0);

/**
 * The sound of one recording on its way to the speech helper: one chunk at a time, so that the
 * helper is never flooded and a model that can't keep up is noticed.
 */
export class LocalAudioSession {
  readonly sessionId: string;
  readonly modelKind: RealtimeModelConfig["modelKind"];
  readonly #helper: PersistentJsonHelper;
  readonly #startedAtMs = Date.now();
  readonly #resumedAtMs = systemResumedAtMs;
  #captureStoppedAtMs: number | null = null;
  #queue: Chunk[] = [];
  #inFlight: Chunk | null = null;
  #drainSinceMs: number | null = null;
  #failure: Error | null = null;
  #hasEnded = false;
  #idleWaiters: IdleWaiter[] = [];

  #enqueuedSamples = 0;
  #acknowledgedSamples = 0;
  #maxQueuedSamples = 0;
  #backpressureCount = 0;
  #drainWaitMs = 0;
  #native = { received: 0, inferred: 0, inferenceMs: 0, frames: 0, maxFrameMs: 0 };

  constructor(
    helper: PersistentJsonHelper,
    session: { sessionId: string; modelKind: RealtimeModelConfig["modelKind"] },
  ) {
    this.#helper = helper;
    this.sessionId = session.sessionId;
    this.modelKind = session.modelKind;
  }

  get hasFailed(): boolean {
    return this.#failure !== null;
  }

  get #queuedSamples(): number {
    return this.#enqueuedSamples - this.#acknowledgedSamples;
  }

  get sentSeconds(): number {
    return this.#enqueuedSamples / SAMPLE_RATE_HZ;
  }

  send(sequence: number, bytes: Uint8Array): LocalSpeechQueue {
    if (this.#failure) throw this.#failure;
    if (bytes.byteLength === 0 || bytes.byteLength % BYTES_PER_SAMPLE !== 0) {
      throw new Error("Local realtime audio must contain complete PCM16 samples.");
    }
    const samples = bytes.byteLength / BYTES_PER_SAMPLE;
    if (toMs(this.#queuedSamples + samples) > MAX_QUEUED_AUDIO_MS) {
      const failure = new Error(
        "The local model cannot keep up with this recording. Try a faster model or a shorter recording.",
      );
      this.fail(failure);
      throw failure;
    }
    this.#enqueuedSamples += samples;
    this.#maxQueuedSamples = Math.max(this.#maxQueuedSamples, this.#queuedSamples);
    this.#queue.push({ sequence, bytes, samples });
    this.#pump();
    return {
      queuedAudioMs: toMs(this.#queuedSamples),
      maxQueuedAudioMs: toMs(this.#maxQueuedSamples),
    };
  }

  /** Answers how much sound still waits. */
  acknowledge(event: AudioAcknowledgement): number {
    if (this.#failure) return 0;
    const sequence = toCount(event.sequence);
    const expected = this.#inFlight?.sequence;
    if (!this.#inFlight || sequence !== expected) {
      this.fail(
        new Error(
          `Local realtime helper acknowledged audio sequence ${sequence} while waiting for ${expected ?? "none"}.`,
        ),
      );
      return 0;
    }
    this.#acknowledgedSamples += this.#inFlight.samples;
    this.#inFlight = null;
    this.#native = {
      received: toCount(event.receivedSamples),
      inferred: toCount(event.inferredSamples),
      inferenceMs: toCount(event.cumulativeStreamingInferenceMs),
      frames: Math.round(toCount(event.streamingFrameCount)),
      maxFrameMs: toCount(event.maxFrameInferenceMs),
    };
    this.#pump();
    return toMs(this.#queuedSamples);
  }

  /** Refuses all further sound with the first failure. */
  fail(error: Error): void {
    if (this.#failure) return;
    this.#failure = error;
    this.#queue = [];
    this.#inFlight = null;
    this.#drainSinceMs = null;
    this.#settleWaiters((waiter) => waiter.reject(error));
  }

  stopCapture(): void {
    this.#captureStoppedAtMs ??= Date.now();
  }

  /** Until the helper has taken all sound. */
  async whenIdle(): Promise<void> {
    if (this.#failure) throw this.#failure;
    if (this.#isIdle()) return;
    const waiter = Promise.withResolvers<void>();
    this.#idleWaiters.push(waiter);
    const timer = setTimeout(
      () =>
        waiter.reject(new Error("Local model could not finish queued audio within 120 seconds.")),
      AUDIO_DRAIN_TIMEOUT_MS,
    ).unref();
    await waiter.promise.finally(() => clearTimeout(timer));
  }

  end(): void {
    this.#hasEnded = true;
    const failure = this.#failure ?? new Error("Local realtime audio session ended.");
    this.#settleWaiters((waiter) => waiter.reject(failure));
  }

  measure(stopQueuedAudioDrainMs: number): SessionFigures {
    const native = this.#native;
    const inferredAudioMs = toMs(native.inferred);
    const stoppedAtMs = this.#captureStoppedAtMs ?? Date.now();
    const realtimeFactor = native.inferenceMs / inferredAudioMs;
    return {
      modelKind: this.modelKind,
      recordingDurationMs: Math.max(0, stoppedAtMs - this.#startedAtMs),
      timeSinceResumeMs:
        this.#resumedAtMs === null
          ? null
          : Math.max(0, Math.round(this.#startedAtMs - this.#resumedAtMs)),
      receivedAudioMs: toMs(native.received),
      inferredAudioMs,
      maxQueuedAudioMs: toMs(this.#maxQueuedSamples),
      stdinBackpressureCount: this.#backpressureCount,
      stdinDrainWaitMs: this.#drainWaitMs,
      stopQueuedAudioDrainMs,
      nativeStreamingInferenceMs: Math.round(native.inferenceMs),
      nativeStreamingFrameCount: native.frames,
      nativeMaxFrameInferenceMs: Math.round(native.maxFrameMs),
      averageRealtimeFactor: inferredAudioMs > 0 ? Number(realtimeFactor.toFixed(3)) : null,
    };
  }

  #isIdle(): boolean {
    return this.#queue.length === 0 && !this.#inFlight && this.#drainSinceMs === null;
  }

  #settleWaiters(settle: (waiter: IdleWaiter) => void): void {
    for (const waiter of this.#idleWaiters.splice(0)) settle(waiter);
  }

  #pump(): void {
    if (this.#hasEnded || this.#failure) return;
    if (this.#isIdle()) this.#settleWaiters((waiter) => waiter.resolve());
    if (this.#inFlight || this.#drainSinceMs !== null) return;
    const chunk = this.#queue.shift();
    if (!chunk) return;
    this.#inFlight = chunk;
    const audio = Buffer.from(chunk.bytes).toString("base64");
    const { sessionId } = this;
    try {
      const tookAll = this.#helper.write("audio", { sessionId, sequence: chunk.sequence, audio });
      if (!tookAll) this.#waitForDrain();
    } catch (error) {
      this.fail(error as Error);
    }
  }

  #waitForDrain(): void {
    const input = this.#helper.proc?.stdin;
    if (!input?.writable) {
      throw new Error("Local ASR helper stdin closed while waiting for drain.");
    }
    const sinceMs = Date.now();
    this.#backpressureCount += 1;
    this.#drainSinceMs = sinceMs;
    input.once("drain", () => {
      this.#drainWaitMs += Date.now() - sinceMs;
      this.#drainSinceMs = null;
      this.#pump();
    });
  }
}
