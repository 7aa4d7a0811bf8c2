import { appendTraceDetailTiming } from "../../../src/shared/history/history-entry-payload.ts";
import { LOCAL_DICTATION_MODEL_IDS } from "../../../src/shared/settings/local-model-ids.ts";
import {
  createRecordingStartCanceledError,
  VoiceSessionStartupError,
} from "../session/start-errors.ts";
import { setStatus } from "../state/dictation-panel.ts";
import { isCurrent, isListening, state } from "../state/runtime-state.ts";
import type { VoiceRecording } from "../state/voice-recording.ts";
import { createLocalRealtimeCapture } from "./local-realtime-capture.ts";
import { guardEnding, requestCaptureFailureStop } from "./recording-endings.ts";
import { pickMimeType } from "./recording-format.ts";
import { closeMicrophone, handleQuickRecordingStop } from "./recording-stop.ts";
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

const LOCAL_COPY_INTERVAL_MS = 1000;

function getLocalModel(): string | undefined {
  const model = state.config?.localTranscription.model;
  return Object.values(LOCAL_DICTATION_MODEL_IDS).find((known) => known === model);
}

function createRecorder(recording: VoiceRecording, stream: MediaStream): MediaRecorder {
  const mimeType = pickMimeType();
  const recorder = new MediaRecorder(stream, mimeType ? { mimeType } : {});
  const isCapturing = () => isCurrent(recording) && isListening() && !recording.captureFailure;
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

async function startCapture(recording: VoiceRecording, stream: MediaStream): Promise<void> {
  const recorder = createRecorder(recording, stream);
  recording.mediaRecorder = recorder;
  recording.startedAtMs = Date.now();
  if (!recording.localSpeech) {
    throw new Error(
      "Choose a supported local dictation option before starting Local transcription.",
    );
  }
  await recording.localSpeech.start();
  // While the model loaded, the user may have cancelled.
  if (recording.signal.aborted) throw createRecordingStartCanceledError();
  recorder.start(LOCAL_COPY_INTERVAL_MS);
  appendTraceDetailTiming(recording.stageTimings, "recording_started", recording.startedAtMs);
}

/**
 * Records for the speech service on this computer, and keeps a compressed copy. Resolves once the
 * microphone is being recorded; everything slower runs beside the recording.
 */
export async function startRecording(recording: VoiceRecording): Promise<void> {
  if (typeof MediaRecorder !== "function") {
    throw new VoiceSessionStartupError("The media recorder is not supported in this environment.", {
      code: "media_recorder_unsupported",
      dedupeKey: "recording:media_recorder_unsupported",
    });
  }
  const model = getLocalModel();
  if (model) {
    recording.activeRecordingTransport = "local-realtime";
    recording.localSpeech = createLocalRealtimeCapture({
      recording,
      model,
      onCaptured: () => closeMicrophone(recording),
      onFailure: (failure) => requestCaptureFailureStop(recording, failure),
    });
  }
  enterStart(recording);
  const stream = await takeMicrophone(recording);
  try {
    await startCapture(recording, stream);
  } catch (failure) {
    throw toStartFailure(recording, failure);
  }
  enterRecording();
  startListening(recording);
  quietOthersAfter(recording, playStartCue());
}
