import type { LiveTranscriptPreviewPublisher } from "../audio/live-transcript-preview.ts";
import type { LiveSpeechActivityMonitor } from "../audio/speech-activity.ts";
import type { ExecutionSession } from "../cloud/protocol.ts";
import type { TraceDetail } from "../history/trace-detail.ts";
import {
  clearBatchCopilotScreenshotSnapshot,
  clearCopilotPrefetchState,
} from "../voice/absent-features.ts";
import { normalizeTriggerContext } from "../voice/recording-session.ts";
import { recordingLifecycle, state } from "../voice/runtime-state.ts";
import type { TriggerContext, VoiceSessionTask } from "../voice/voice-types.ts";
import type { LocalRealtimeCapture } from "./local-realtime-capture.ts";

export interface CaptureFailure {
  message?: string;
  title?: string;
  dedupeKey?: string;
}

/** One recording, from its start to its end. Late callbacks find their own here, not a newer one. */
export interface LocalRecording {
  readonly requestId: string;
  /** Aborts the start, and later the processing. */
  readonly signal: AbortSignal | null;
  readonly trigger: TriggerContext | null;
  readonly modeAtStart: VoiceSessionTask;
  readonly stageTimings: TraceDetail[];
  readonly preview: LiveTranscriptPreviewPublisher;
  /** Null when the whole audio is transcribed after the stop. */
  readonly localSpeech: LocalRealtimeCapture | null;
  readonly audioChunks: Blob[];
  recorder: MediaRecorder | null;
  /** Just before capture began; loading a local model counts in. */
  startedAtMs: number;
  speechMonitor: LiveSpeechActivityMonitor | null;
  cloudSession: Promise<ExecutionSession> | null;
  captureFailure: CaptureFailure | null;
  stopWatchingTracks: () => void;
}

/** Whether the engine has moved on: what it holds now belongs to a later start. */
export function hasLaterStart({ signal }: LocalRecording): boolean {
  const current = recordingLifecycle.abortController;
  return current !== null && current.signal !== signal;
}

/** What asked for the result: the stop's trigger, else the one that last changed the recording. */
export function getDeliveryTriggerContext({ trigger }: LocalRecording): TriggerContext | null {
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
