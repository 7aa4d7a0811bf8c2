import type { ExecutionSession } from "../../../src/shared/cloud/protocol.ts";
import type {
  TriggerContext,
  TriggerInput,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import {
  clearBatchCopilotScreenshotSnapshot,
  clearCopilotPrefetchState,
} from "../absent-features.ts";
import {
  createLiveTranscriptPreviewPublisher,
  type LiveTranscriptPreviewPublisher,
} from "../audio/live-transcript-preview.ts";
import type { LiveSpeechActivityMonitor } from "../audio/speech-activity.ts";
import { publishQuickLiveTranscriptPreviewState } from "../pill/overlay-publication.ts";
import type { VoiceSessionLatencyInputs } from "../session/diagnostics.ts";
import { recordingLifecycle, state } from "../state/runtime-state.ts";
import type { LocalRealtimeCapture } from "./local-realtime-capture.ts";
import type { ProcessingPipelineResult } from "./processing-pipeline.ts";
import { normalizeTriggerContext } from "./recording-session.ts";

export interface CaptureFailure {
  message?: string;
  title?: string;
  dedupeKey?: string;
}

/** What ends a capture, whatever captures. */
export type RecorderControl = Pick<MediaRecorder, "mimeType" | "state" | "stop">;

/** The cloud recorder's own part of a recording. */
export interface CloudTransport {
  cancel(): void;
  getLatencyFigures(status: ProcessingPipelineResult["status"]): Partial<VoiceSessionLatencyInputs>;
}

/** One recording, from its start to its end. Late callbacks find their own here, not a newer one. */
export interface VoiceRecording {
  readonly requestId: string;
  /** Aborts the start, and later the processing. */
  readonly signal: AbortSignal | null;
  readonly trigger: TriggerContext | null;
  readonly modeAtStart: VoiceSessionTask;
  readonly stageTimings: TraceDetail[];
  readonly preview: LiveTranscriptPreviewPublisher;
  /** Null when the whole audio is transcribed after the stop. */
  readonly localSpeech: LocalRealtimeCapture | null;
  /** Null when the engine's own recorder captures. */
  readonly cloud: CloudTransport | null;
  readonly audioChunks: Blob[];
  recorder: RecorderControl | null;
  /** Just before capture began; loading a local model counts in. */
  startedAtMs: number;
  speechMonitor: LiveSpeechActivityMonitor | null;
  cloudSession: Promise<ExecutionSession> | null;
  captureFailure: CaptureFailure | null;
  stopWatchingTracks: () => void;
}

/** The words so far, for the overlay and as a last resort for the transcript. */
export function createRecordingPreview(signal: AbortSignal | null): LiveTranscriptPreviewPublisher {
  return createLiveTranscriptPreviewPublisher((text, { final }) => {
    // A preview that outlives its recording would become the words of the next one.
    if (state.activeVoiceAbortController?.signal !== signal) return;
    state.liveTranscriptPreview = text;
    state.liveTranscriptPreviewFinal = final;
    publishQuickLiveTranscriptPreviewState();
  });
}

type FixedFields = "requestId" | "signal" | "preview" | "stageTimings" | "localSpeech" | "cloud";

export function createVoiceRecording(
  fixed: Pick<VoiceRecording, FixedFields>,
  triggerContext: TriggerInput | null | undefined,
): VoiceRecording {
  return {
    ...fixed,
    trigger: normalizeTriggerContext(triggerContext ?? state.pendingTriggerContext),
    modeAtStart: state.currentMode,
    audioChunks: [],
    recorder: null,
    startedAtMs: Date.now(),
    speechMonitor: null,
    cloudSession: null,
    captureFailure: null,
    stopWatchingTracks: () => {},
  };
}

/** Whether the engine has moved on: what it holds now belongs to a later start. */
export function hasLaterStart({ signal }: VoiceRecording): boolean {
  const current = recordingLifecycle.abortController;
  return current !== null && current.signal !== signal;
}

/** What asked for the result: the stop's trigger, else the one that last changed the recording. */
export function getDeliveryTriggerContext({ trigger }: VoiceRecording): TriggerContext | null {
  return (
    normalizeTriggerContext(state.pendingStopTriggerContext) ??
    normalizeTriggerContext(state.activeRecordingTriggerContext) ??
    trigger
  );
}

export function clearMutableRecordingCaptureState(): void {
  clearCopilotPrefetchState();
  clearBatchCopilotScreenshotSnapshot();
}
