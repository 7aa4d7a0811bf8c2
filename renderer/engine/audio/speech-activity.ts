import type { Pcm16Chunk } from "../../../src/shared/audio/pcm-wav.ts";
import { computeFrameRms } from "./analyser-tap.ts";
import { boundedOption } from "./bounded-option.ts";
import { watchLoudness } from "./loudness-watch.ts";

const ANALYSER_SMOOTHING = 0.15;

/** A whisper is a tenth as loud as speech, and its softest words are fainter still. */
const WHISPER_RMS = 0.002;
/** So is a fan, or a street, which never pauses. */
const WHISPER_OVER_PAUSES = 1.5;
/** A microphone opens with a noise as loud as a whisper, in the quietest room. */
const OPENING = { durationMs: 400, rms: 0.0045 };

interface SpeechActivityOptions {
  minAbsoluteRms: number;
  thresholdMultiplier: number;
  noiseFloorSmoothing: number;
  consecutiveSpeechFrames: number;
  pollIntervalMs: number;
  analyserFftSize: number;
}

const DEFAULT_SPEECH_ACTIVITY_OPTIONS: Readonly<SpeechActivityOptions> = {
  minAbsoluteRms: 0.012,
  thresholdMultiplier: 2.4,
  noiseFloorSmoothing: 0.12,
  consecutiveSpeechFrames: 3,
  pollIntervalMs: 50,
  analyserFftSize: 2048,
};

interface SpeechActivityState {
  readonly options: Readonly<SpeechActivityOptions>;
  frameCount: number;
  noiseFloor: number;
  lastRms: number;
  lastThreshold: number;
  consecutiveSpeechFrames: number;
  speechDetected: boolean;
}

interface SpeechActivityStep {
  speechDetected: boolean;
  isSpeechCandidate: boolean;
  threshold: number;
  noiseFloor: number;
  consecutiveSpeechFrames: number;
  frameCount: number;
  rms: number;
}

interface SpeechActivitySnapshot {
  supported: boolean;
  failed: boolean;
  failureReason: string;
  speechDetected: boolean;
  frameCount: number;
  lastRms: number;
  noiseFloor: number;
  threshold: number;
}

export interface LiveSpeechActivityMonitor {
  /** Only a monitor that worked may say that nobody spoke. */
  canDetermineSilence(): boolean;
  hasSpeech(): boolean;
  /**
   * Judges what was recorded, and takes a whisper for a voice: who spoke is to get their words. A busy
   * machine leaves a page hardly any time to watch it live.
   */
  hearRecorded(sound: readonly Pcm16Chunk[], sampleRate: number): void;
  snapshot(): SpeechActivitySnapshot;
  dispose(): void;
}

function normalizeOptions(given: Partial<SpeechActivityOptions>): SpeechActivityOptions {
  const defaults = DEFAULT_SPEECH_ACTIVITY_OPTIONS;
  const option = (name: keyof SpeechActivityOptions, min: number, max?: number) =>
    boundedOption(given[name], defaults[name], min, max);
  return {
    minAbsoluteRms: option("minAbsoluteRms", 0.001),
    thresholdMultiplier: option("thresholdMultiplier", 1.1),
    noiseFloorSmoothing: option("noiseFloorSmoothing", 0.01, 1),
    consecutiveSpeechFrames: Math.round(option("consecutiveSpeechFrames", 1)),
    pollIntervalMs: Math.round(option("pollIntervalMs", 20)),
    analyserFftSize: Math.round(option("analyserFftSize", 256)),
  };
}

export function createSpeechActivityState(
  options: Partial<SpeechActivityOptions> = {},
): SpeechActivityState {
  const normalized = normalizeOptions(options);
  return {
    options: normalized,
    frameCount: 0,
    noiseFloor: 0,
    lastRms: 0,
    lastThreshold: normalized.minAbsoluteRms,
    consecutiveSpeechFrames: 0,
    speechDetected: false,
  };
}

function speechThreshold({ options, noiseFloor }: SpeechActivityState): number {
  return Math.max(options.minAbsoluteRms, noiseFloor * options.thresholdMultiplier);
}

/** Judges one frame against the background heard before it; loud frames never raise that floor. */
export function consumeSpeechActivityFrame(
  state: SpeechActivityState,
  frameRms: number,
): SpeechActivityStep {
  if (!state) throw new Error("activityState is required.");
  const rms = Number.isFinite(frameRms) ? Math.max(0, frameRms) : 0;
  const isSpeechCandidate = rms >= speechThreshold(state);
  if (!isSpeechCandidate) {
    const share = state.noiseFloor > 0 ? state.options.noiseFloorSmoothing : 1;
    state.noiseFloor = state.noiseFloor * (1 - share) + rms * share;
  }
  state.frameCount += 1;
  state.lastRms = rms;
  state.lastThreshold = speechThreshold(state);
  state.consecutiveSpeechFrames = isSpeechCandidate ? state.consecutiveSpeechFrames + 1 : 0;
  state.speechDetected ||= state.consecutiveSpeechFrames >= state.options.consecutiveSpeechFrames;
  return {
    speechDetected: state.speechDetected,
    isSpeechCandidate,
    threshold: state.lastThreshold,
    noiseFloor: state.noiseFloor,
    consecutiveSpeechFrames: state.consecutiveSpeechFrames,
    frameCount: state.frameCount,
    rms,
  };
}

/** Measured against the quietest quarter of all that was recorded once the microphone was open. */
function isAnyWhispered(recorded: readonly number[], { options }: SpeechActivityState): boolean {
  // A headset that still connects gives zeros.
  const levels = recorded.slice(recorded.findIndex((rms) => rms > 0));
  const openAt = OPENING.durationMs / options.pollIntervalMs;
  const byLoudness = levels.slice(openAt).sort((a, b) => a - b);
  // By then a slip of the key is over, and the fan that it recorded would pass for a whisper.
  const pauseRms = byLoudness[Math.floor(byLoudness.length / 4)] ?? Number.POSITIVE_INFINITY;
  let frames = 0;
  return levels.some((rms, index) => {
    const softest = index < openAt ? OPENING.rms : WHISPER_RMS;
    frames = rms >= Math.max(softest, pauseRms * WHISPER_OVER_PAUSES) ? frames + 1 : 0;
    return frames >= options.consecutiveSpeechFrames;
  });
}

export function createLiveSpeechActivityMonitor(
  stream: MediaStream | null | undefined,
  options: Partial<SpeechActivityOptions> & { onSpeechDetected?: () => void } = {},
): LiveSpeechActivityMonitor {
  const activity = createSpeechActivityState(options);
  const { analyserFftSize, pollIntervalMs } = activity.options;
  const watch = watchLoudness(
    stream,
    {
      fftSize: analyserFftSize,
      smoothingTimeConstant: ANALYSER_SMOOTHING,
      intervalMs: pollIntervalMs,
    },
    (rms, release) => {
      if (!consumeSpeechActivityFrame(activity, rms).speechDetected) return;
      release();
      options.onSpeechDetected?.();
    },
  );
  const { status } = watch;

  return {
    canDetermineSilence: () => status.supported && !status.failed,
    hasSpeech: () => activity.speechDetected,
    hearRecorded(sound, sampleRate) {
      const levels: number[] = [];
      const frameSamples = Math.round((sampleRate * pollIntervalMs) / 1000);
      for (const { buffer } of sound) {
        const samples = new Int16Array(buffer);
        for (let at = 0; at < samples.length; at += frameSamples) {
          if (activity.speechDetected) return;
          const rms = computeFrameRms(samples.subarray(at, at + frameSamples)) / 2 ** 15;
          levels.push(rms);
          consumeSpeechActivityFrame(activity, rms);
        }
      }
      activity.speechDetected ||= isAnyWhispered(levels, activity);
    },
    snapshot: () => ({
      ...status,
      speechDetected: activity.speechDetected,
      frameCount: activity.frameCount,
      lastRms: activity.lastRms,
      noiseFloor: activity.noiseFloor,
      threshold: activity.lastThreshold,
    }),
    dispose: watch.release,
  };
}
