import type { ExecutionSession } from "../../../src/shared/cloud/protocol.ts";
import type {
  StopIntent,
  TriggerContext,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import {
  appendTraceDetailTiming,
  type BinaryAttachment,
} from "../../../src/shared/history/history-entry-payload.ts";
import { type LiveTraceRun, setLiveTrace } from "../../../src/shared/history/live-trace.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import type { SelectedTextCapture } from "../../../src/shared/native/selected-text-capture.ts";
import { notifyCopilotPanelRecordingDone } from "../absent-features.ts";
import { getExecutionModeForRequestMode } from "../cloud/routing.ts";
import type { ScreenshotSeed } from "../copilot/copilot-context.ts";
import { createEmptySelectedTextCapture } from "../copilot/selected-text.ts";
import { recordingLifecycle, state } from "../state/runtime-state.ts";
import { createEmptyPipelineResult, type ProcessingPipelineResult } from "./processing-pipeline.ts";
import { getDeliveryTriggerContext, type VoiceRecording } from "./voice-recording.ts";

export const MIN_PROCESSING_TIMEOUT_MS = 45_000;
export const MAX_PROCESSING_TIMEOUT_MS = 180_000;
const PROCESSING_TIMEOUT_SLACK_MS = 30_000;

export type DeliveryChannel =
  | "not-attempted"
  | "paste"
  | "clipboard-fallback"
  | "clipboard"
  | "disabled"
  | "panel"
  | "skipped"
  | "unknown";

/** One request from the end of its recording to its result. */
export interface StoppedRecording {
  readonly recording: VoiceRecording;
  readonly requestId: string;
  readonly stopIntent: StopIntent;
  /** What asked for the result. */
  readonly trigger: TriggerContext | null;
  readonly stopRequestedAtMs: number;
  readonly durationMs: number;
  readonly audio: Blob;
  /** The bytes of the audio, read once; null when they cannot be read. */
  readonly getAudioAttachment: () => Promise<BinaryAttachment | null>;
  readonly disarmTimeout: () => void;
  /** The session that the cloud prepared while the user spoke, when it takes whole recordings. */
  batchSession: ExecutionSession | null;
  processingStartedAtMs: number;
  mode: VoiceSessionTask;
  hasTimedOut: boolean;
  traceRun: LiveTraceRun | null;
  result: ProcessingPipelineResult;
  includeScreenshot: boolean;
  windowInfo: ActiveWindowInfo | null;
  screenshotDataUrl: string | null;
  screenshotSeed: ScreenshotSeed | null;
  selectedTextCapture: SelectedTextCapture;
  streamCopilotDisplayToPanel: boolean;
  localFinalizationMs: number | null;
  deliveryChannel: DeliveryChannel;
  deliverySuccess: boolean;
  deliveryStartedAtMs: number | null;
  deliveryCompletedAtMs: number | null;
  /** The end of delivery, or of handling a failure. */
  outputDeliveredAtMs: number;
  stopCuePlayed: boolean;
}

export function getAdaptiveProcessingTimeoutMs(recordingDurationMs: number): number {
  const durationMs = Number.isFinite(recordingDurationMs) ? Math.max(0, recordingDurationMs) : 0;
  const timeoutMs = Math.round(4 * durationMs + PROCESSING_TIMEOUT_SLACK_MS);
  return Math.min(MAX_PROCESSING_TIMEOUT_MS, Math.max(MIN_PROCESSING_TIMEOUT_MS, timeoutMs));
}

function createAudioReader({ stageTimings }: VoiceRecording, audio: Blob) {
  let attachment: Promise<BinaryAttachment | null> | null = null;
  async function read(): Promise<BinaryAttachment | null> {
    const startedAtMs = Date.now();
    try {
      return { mimeType: audio.type, bytes: new Uint8Array(await audio.arrayBuffer()) };
    } catch (failure) {
      console.warn("Audio buffer conversion failed.", (failure as Error)?.message);
      return null;
    } finally {
      appendTraceDetailTiming(stageTimings, "audio_bytes_prepare", startedAtMs);
    }
  }
  return () => {
    attachment ??= read();
    return attachment;
  };
}

export function createStoppedRecording(
  recording: VoiceRecording,
  stopRequestedAtMs: number,
  stopIntent: StopIntent,
): StoppedRecording {
  const startedAtMs = Date.now();
  const type = recording.recorder?.mimeType || "audio/webm";
  const audio = new Blob(recording.audioChunks, { type });
  recording.audioChunks.length = 0;
  appendTraceDetailTiming(recording.stageTimings, "audio_blob_build", startedAtMs);

  const durationMs = Math.max(0, stopRequestedAtMs - recording.startedAtMs);
  const timer = setTimeout(() => {
    if (!state.isProcessing) return;
    stopped.hasTimedOut = true;
    recordingLifecycle.setStopIntent("cancel");
    recordingLifecycle.abort();
  }, getAdaptiveProcessingTimeoutMs(durationMs));

  const stopped: StoppedRecording = {
    recording,
    requestId: recording.requestId,
    stopIntent,
    trigger: getDeliveryTriggerContext(recording),
    stopRequestedAtMs,
    durationMs,
    audio,
    getAudioAttachment: createAudioReader(recording, audio),
    disarmTimeout: () => clearTimeout(timer),
    batchSession: null,
    processingStartedAtMs: startedAtMs,
    mode: recording.modeAtStart,
    hasTimedOut: false,
    traceRun: null,
    result: createEmptyPipelineResult(getExecutionModeForRequestMode(recording.modeAtStart)),
    includeScreenshot: true,
    windowInfo: null,
    screenshotDataUrl: null,
    screenshotSeed: null,
    selectedTextCapture: createEmptySelectedTextCapture(),
    streamCopilotDisplayToPanel: false,
    localFinalizationMs: null,
    deliveryChannel: "not-attempted",
    deliverySuccess: false,
    deliveryStartedAtMs: null,
    deliveryCompletedAtMs: null,
    outputDeliveredAtMs: startedAtMs,
    stopCuePlayed: false,
  };
  return stopped;
}

/** The user gave up waiting, or the time-out did it for them. */
export function wasCanceledWhileProcessing({ hasTimedOut, recording }: StoppedRecording): boolean {
  const isCanceled = state.pendingStopIntent === "cancel" && recording.signal?.aborted === true;
  return hasTimedOut || isCanceled;
}

/** Also after the request is over: a cue may begin late and still belongs to its trace. */
export function pushLiveTraceStage(
  { recording, traceRun }: StoppedRecording,
  name: string,
  startedAtMs: number,
  completedAtMs = Date.now(),
): void {
  appendTraceDetailTiming(recording.stageTimings, name, startedAtMs, completedAtMs);
  if (!traceRun) return;
  traceRun.completedAtMs = Math.max(traceRun.completedAtMs ?? 0, completedAtMs);
  setLiveTrace(traceRun);
}

/** The panel waits for an answer to every recording that it stopped. */
export function notifyPanelOfResult(
  { requestId, stopRequestedAtMs, trigger }: StoppedRecording,
  details: Record<string, unknown>,
): void {
  if (trigger?.source !== "copilot-panel") return;
  notifyCopilotPanelRecordingDone({
    requestId,
    startedAt: new Date(stopRequestedAtMs).toISOString(),
    ...details,
  });
}
