import type {
  RecordingTransport,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { appendTraceDetailTiming } from "../../../src/shared/history/history-entry-payload.ts";
import { LOCAL_DICTATION_MODEL_IDS } from "../../../src/shared/settings/local-model-ids.ts";
import { createCloudExecutionSession } from "../cloud/execution-session.ts";
import { appendTraceDetails } from "../session/diagnostics.ts";
import { getExecutionTaskForVoiceTask } from "../session/session-start.ts";
import {
  createRecordingStartCanceledError,
  VoiceSessionStartupError,
} from "../session/start-errors.ts";
import { setStatus } from "../state/dictation-panel.ts";
import { isCopilotTask } from "../state/recording-session.ts";
import {
  getTranscriptionRoutingMode,
  shouldUseCloudCopilotPipeline,
  shouldUseCloudDictationPipeline,
} from "../state/routing.ts";
import { state } from "../state/runtime-state.ts";
import {
  getRecordingTask,
  type LocalSpeech,
  type VoiceRecording,
} from "../state/voice-recording.ts";
import { createLocalRealtimeCapture } from "./local-realtime-capture.ts";
import { guardEnding, requestCaptureFailureStop } from "./recording-endings.ts";
import { pickMimeType } from "./recording-format.ts";
import { handleQuickRecordingStop } from "./recording-stop.ts";
import {
  enterRecording,
  enterStart,
  playStartCue,
  quietOthersAfter,
  showRecording,
  startListening,
  takeMicrophone,
  toStartFailure,
} from "./start-steps.ts";

/** Local speech keeps its compressed copy in pieces; a batch recording stays in the recorder. */
const LOCAL_COPY_INTERVAL_MS = 1000;

interface CapturePlan {
  needsCloudSession: boolean;
  mightUseCloudSession: boolean;
  isTranscribedLocally: boolean;
  localModel: string | null;
}

function planCapture(task: VoiceSessionTask): CapturePlan {
  const routing = getTranscriptionRoutingMode(null, state);
  const usesCloudDictation = task === "dictation" && shouldUseCloudDictationPipeline();
  const usesCloudCopilot = task === "copilot" && shouldUseCloudCopilotPipeline();
  const needsCloudSession =
    usesCloudDictation || isCopilotTask(task) || (task === "transcription" && routing === "cloud");
  const isTranscribedLocally =
    routing === "local" && !usesCloudDictation && !usesCloudCopilot && task !== "copilotChat";
  const model = state.config?.localTranscription.model;
  const localModel = Object.values(LOCAL_DICTATION_MODEL_IDS).find((known) => known === model);
  return {
    needsCloudSession,
    mightUseCloudSession: needsCloudSession && state.authState.entitlements.cloudAccess,
    isTranscribedLocally,
    localModel: (isTranscribedLocally && localModel) || null,
  };
}

function openLocalSpeech(recording: VoiceRecording, model: string): LocalSpeech {
  return createLocalRealtimeCapture({
    recording,
    model,
    onFailure: (failure) => requestCaptureFailureStop(recording, failure),
  });
}

function getTransport(plan: CapturePlan, task: VoiceSessionTask): RecordingTransport | null {
  if (plan.localModel) return "local-realtime";
  return plan.needsCloudSession && task !== "copilotChat" ? "batch" : null;
}

function createRecorder(recording: VoiceRecording, stream: MediaStream): MediaRecorder {
  const mimeType = pickMimeType();
  const recorder = new MediaRecorder(stream, mimeType ? { mimeType } : {});
  const isCapturing = () => state.isRecording && !recording.captureFailure;
  recorder.ondataavailable = ({ data }) => {
    if (data.size > 0) recording.audioChunks.push(data);
  };
  recorder.onpause = () => {
    if (!isCapturing()) return;
    setStatus("Recording paused...", "processing");
  };
  recorder.onresume = () => {
    if (isCapturing()) showRecording();
  };
  recorder.onerror = (event) => {
    const { error, message } = event as ErrorEvent;
    const detail = error?.message || message || "The media recorder reported an unexpected error.";
    requestCaptureFailureStop(recording, {
      message: `Recording failed: ${detail}`,
      title: "Recording failed",
      dedupeKey: "recording:media_recorder_error",
    });
  };
  recorder.onstop = () => void guardEnding(recording, handleQuickRecordingStop(recording));
  appendTraceDetailTiming(recording.stageTimings, "media_recorder_init", Date.now());
  return recorder;
}

async function startCapture(
  recording: VoiceRecording,
  plan: CapturePlan,
  stream: MediaStream,
): Promise<void> {
  const recorder = createRecorder(recording, stream);
  recording.mediaRecorder = recorder;
  recording.startedAtMs = Date.now();
  if (plan.isTranscribedLocally && !recording.localSpeech) {
    throw new Error(
      "Choose a supported local dictation option before starting Local transcription.",
    );
  }
  await recording.localSpeech?.start();
  // While the model loaded, the user may have cancelled.
  if (recording.signal.aborted) throw createRecordingStartCanceledError();
  if (recording.localSpeech) recorder.start(LOCAL_COPY_INTERVAL_MS);
  else recorder.start();
  appendTraceDetailTiming(recording.stageTimings, "recording_started", recording.startedAtMs);
}

function prepareCloudSession(recording: VoiceRecording): void {
  const { requestId, signal, stageTimings } = recording;
  const session = createCloudExecutionSession({
    task: getExecutionTaskForVoiceTask(getRecordingTask(recording)),
    traceId: requestId,
    signal,
  });
  recording.cloudSession = session;
  session.then(
    ({ traceDetails }) => appendTraceDetails(stageTimings, traceDetails),
    (failure) =>
      console.warn("Cloud execution session creation failed in background:", errorMessage(failure)),
  );
}

/** Resolves once the microphone is being recorded; everything slower runs beside the recording. */
export async function startRecording({ requestId }: { requestId: string }): Promise<void> {
  const { recording } = state;
  const task = recording.modeAtStart;
  const plan = planCapture(task);
  if (typeof MediaRecorder !== "function" && !plan.mightUseCloudSession) {
    throw new VoiceSessionStartupError("The media recorder is not supported in this environment.", {
      code: "media_recorder_unsupported",
      dedupeKey: "recording:media_recorder_unsupported",
    });
  }
  recording.activeRecordingTransport = getTransport(plan, task);
  recording.localSpeech = plan.localModel ? openLocalSpeech(recording, plan.localModel) : null;
  enterStart(recording, requestId);
  const stream = await takeMicrophone(recording);
  try {
    await startCapture(recording, plan, stream);
  } catch (failure) {
    throw toStartFailure(recording, failure);
  }
  enterRecording();
  if (plan.needsCloudSession) prepareCloudSession(recording);
  startListening(recording, { needsSignIn: plan.needsCloudSession });
  quietOthersAfter(playStartCue());
}
