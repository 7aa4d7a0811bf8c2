import type {
  ExecutionFallback,
  ExecutionTask,
  V2Result,
} from "../../../src/shared/cloud/protocol.ts";
import { CloudStreamError } from "../../../src/shared/cloud/v2-stream-reader.ts";
import type { VoiceSessionTask } from "../../../src/shared/engine/voice-types.ts";
import { getUserFacingError } from "../../../src/shared/errors/user-facing-error.ts";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import { type CloudCapture, createCloudCapture } from "../cloud/cloud-capture.ts";
import { normalizeDictationCloudOutput } from "../cloud/cloud-dictation.ts";
import {
  type CloudVoiceTransport,
  createCloudVoiceTransport,
} from "../cloud/cloud-voice-transport.ts";
import { createCloudExecutionSession } from "../cloud/execution-session.ts";
import { noteOggOpus } from "../cloud/ogg-opus-upload.ts";
import { RealtimeTransportError } from "../cloud/realtime-session.ts";
import { showRuntimeToast } from "../pill/toasts.ts";
import type { CloudRecordingStart } from "../session/session-start.ts";
import {
  createRecordingStartCanceledError,
  VoiceSessionStartupError,
} from "../session/start-errors.ts";
import { setError } from "../state/dictation-panel.ts";
import { recordingLifecycle, state } from "../state/runtime-state.ts";
import {
  handOverToChat,
  opensChatFromCopilot,
  requestCopilotContext,
} from "./copilot-processing.ts";
import { FRIENDLY_NO_VOICE_MESSAGE } from "./failure-messages.ts";
import { createEmptyPipelineResult } from "./processing-pipeline.ts";
import {
  shouldBypassRecordingProcessing,
  shouldCancelRecordingForDuration,
} from "./recording-endings.ts";
import { setActiveRecordingSessionState } from "./recording-session.ts";
import {
  endRecording,
  enterProcessing,
  heardNobody,
  processRecording,
  reportFallback,
  reportUnfinishedCleanup,
  startLiveTrace,
} from "./recording-stop.ts";
import {
  abandonStart,
  enterRecording,
  enterStart,
  playStartCue,
  quietOthersAfter,
  startListening,
  takeMicrophone,
  toStartFailure,
  watchTracks,
} from "./start-steps.ts";
import type { StoppedRecording } from "./stopped-recording.ts";
import {
  createRecordingPreview,
  createVoiceRecording,
  hasLaterStart,
  type RecorderControl,
  type VoiceRecording,
} from "./voice-recording.ts";

/** One cloud request with what only the cloud recorder needs of it. */
interface CloudRecording {
  recording: VoiceRecording;
  capture: CloudCapture;
  transport: CloudVoiceTransport;
}

const toExecutionTask = (task: VoiceSessionTask): ExecutionTask =>
  task === "copilotChat" ? "transcription" : task;

function createCloudRecording(start: CloudRecordingStart): CloudRecording {
  const { modeAtStart, preparedSessionPromise, requestId, signal, triggerContext } = start;
  const stageTimings: TraceDetail[] = [];
  const preview = createRecordingPreview(signal);
  const capture = createCloudCapture();
  const transport = createCloudVoiceTransport({
    sessionPromise: preparedSessionPromise,
    requestSession: (task) => createCloudExecutionSession({ task, traceId: requestId, signal }),
    task: toExecutionTask(modeAtStart),
    capture,
    preview,
    stageTimings,
    onSession: (session) => {
      recording.cloudSession = Promise.resolve(session);
      if (session.transport === "realtime" || state.activeVoiceRequestId !== requestId) return;
      state.activeRecordingTransport = "batch";
      state.activeRealtimeSession = null;
    },
    // There is no use in speaking on; what was said is kept for another try.
    onRefusal: () => {
      if (state.isRecording) recording.recorder?.stop();
    },
  });
  const recording = createVoiceRecording(
    { requestId, signal, preview, stageTimings, localSpeech: null, cloud: transport },
    triggerContext,
  );
  signal?.addEventListener("abort", transport.cancel, { once: true });
  return { recording, capture, transport };
}

function createRecorderControl(cloud: CloudRecording): RecorderControl {
  let recorderState: RecordingState = "recording";
  return {
    mimeType: "audio/wav",
    get state() {
      return recorderState;
    },
    stop() {
      if (recorderState === "inactive") return;
      recorderState = "inactive";
      void finishCloudRecording(cloud);
    },
  };
}

function installSession({ recording, transport }: CloudRecording): void {
  setActiveRecordingSessionState({
    modeName: recording.modeAtStart,
    transport: "realtime",
    acknowledgedMode: recording.modeAtStart,
  });
  state.activeRealtimeSession = {
    async requestTaskSwitch(task) {
      return task !== "copilotChat" && transport.changeTask(task);
    },
  };
}

async function startCapture(cloud: CloudRecording): Promise<void> {
  const { capture, recording, transport } = cloud;
  const microphone = takeMicrophone(recording);
  const capturing = capture.start(microphone);
  capturing.catch(() => {});
  const stream = await microphone;
  recording.recorder = createRecorderControl(cloud);
  state.mediaRecorder = recording.recorder;
  watchTracks(recording, stream);
  recording.startedAtMs = Date.now();
  await capturing;
  if (recordingLifecycle.phase !== "preparing" || hasLaterStart(recording)) {
    throw createRecordingStartCanceledError();
  }
  if (transport.failure) throw transport.failure;
}

/** The microphone works: the user must hear what is wrong with the service or the account. */
function explainRefusal(failure: unknown): VoiceSessionStartupError {
  const { message, title } = getUserFacingError(failure);
  return new VoiceSessionStartupError(message, {
    code: "cloud_session_refused",
    title,
    dedupeKey: "recording:start_failed",
  });
}

/** Resolves once the microphone is captured; the session may still be on its way. */
export async function startServerSelectedCloudRecordingSession(
  start: CloudRecordingStart,
): Promise<void> {
  if (!start.preparedSessionPromise) {
    throw new Error("Cloud recording requires a prepared execution session promise.");
  }
  if (start.signal?.aborted) throw createRecordingStartCanceledError();
  setError("");
  recordingLifecycle.setStopIntent("process");
  const cloud = createCloudRecording(start);
  const { recording } = cloud;
  installSession(cloud);
  enterStart(recording);
  const capturing = startCapture(cloud);
  const cue = playStartCue();
  try {
    await capturing;
  } catch (failure) {
    abandonStart(recording);
    const isRefused = failure === cloud.transport.failure && !recording.signal?.aborted;
    throw isRefused ? explainRefusal(failure) : toStartFailure(recording, failure);
  }
  enterRecording();
  quietOthersAfter(cue);
  startListening(recording, { needsSignIn: true });
}

function willBeAnswered({ recording, transport }: CloudRecording, stoppedAtMs: number): boolean {
  return (
    !shouldBypassRecordingProcessing(state.pendingStopIntent) &&
    !shouldCancelRecordingForDuration(stoppedAtMs - recording.startedAtMs) &&
    (transport.text !== "" || !heardNobody(recording))
  );
}

/** Runs once, from the stop to the end of the request. */
async function finishCloudRecording(cloud: CloudRecording): Promise<void> {
  const { capture, recording, transport } = cloud;
  recording.stopWatchingTracks();
  // A microphone that drops out ends the recording; what it heard until then is written.
  if (recording.captureFailure) {
    showRuntimeToast({ ...recording.captureFailure, variant: "warning" });
  }
  const stopRequestedAtMs = state.pendingStopRequestedAtMs ?? Date.now();
  await capture.stop();
  transport.noteCaptureStopped();
  // Before anything else: the user waits for this answer.
  if (willBeAnswered(cloud, stopRequestedAtMs)) {
    transport.requestAnswer({ openChat: state.pendingStopIntent === "open_chat" });
  }
  recording.audioChunks.push(capture.toWav());
  // A request that the service refused has failed, however short it was cut by that.
  const heard = { text: transport.text, finalizationMs: null, failure: transport.failure };
  await endRecording(recording, stopRequestedAtMs, heard, (stopped) => process(cloud, stopped));
}

async function process(cloud: CloudRecording, stopped: StoppedRecording): Promise<void> {
  try {
    await receiveResult(cloud, stopped);
  } catch (failure) {
    if (!(failure instanceof CloudStreamError && failure.transcript)) throw failure;
    await keepWords(stopped, failure);
  }
}

async function receiveResult(cloud: CloudRecording, stopped: StoppedRecording): Promise<void> {
  try {
    const result = await cloud.transport.receiveAnswer();
    if (result) {
      await applyAnswer(stopped, result);
      return;
    }
    const { encodedUpload } = cloud.transport;
    if (encodedUpload) noteOggOpus(stopped.audio, encodedUpload);
    await processRecording(stopped, "");
  } catch (failure) {
    if (!(failure instanceof RealtimeTransportError)) throw failure;
    await uploadInstead(cloud, stopped, failure);
  }
}

/** The service understood what was said, and failed at what was to become of it. */
async function keepWords(stopped: StoppedRecording, failure: CloudStreamError): Promise<void> {
  const { message, transcript } = failure;
  const output = { kind: "text", delivery: "insert", content: transcript } as const;
  await applyAnswer(stopped, { transcript: { text: transcript }, output });
  if (goesToChat(stopped)) return;
  stopped.result.status = "warning";
  stopped.result.warningMessage = message;
  reportFallback(stopped, stopped.mode === "copilot" ? "Copilot" : "Dictation");
}

const goesToChat = (stopped: StoppedRecording) =>
  stopped.mode === "copilotChat" || opensChatFromCopilot(stopped);

async function uploadInstead(
  { recording, transport }: CloudRecording,
  stopped: StoppedRecording,
  { trigger }: RealtimeTransportError,
): Promise<void> {
  const parent = await recording.cloudSession;
  const fallback: ExecutionFallback = {
    parentExecutionId: parent?.executionId ?? "",
    reason: "realtime_transport",
    trigger,
  };
  try {
    const session = await createCloudExecutionSession({
      task: toExecutionTask(state.activeRecordingMode ?? recording.modeAtStart),
      traceId: recording.requestId,
      signal: recording.signal,
      forceTransport: "batch",
      // That request is settled, and the service would refuse an upload in its place.
      ...(trigger !== "answered_early" && { fallback }),
    });
    transport.noteFallback(fallback, session);
    recording.cloudSession = Promise.resolve({ ...session, attemptKind: "fallback" });
  } catch (refusal) {
    // The service refuses an upload when its answer is out already, and only got lost on the way.
    const answer = await transport.recoverAnswer().catch((failure) => {
      throw failure instanceof CloudStreamError ? failure : refusal;
    });
    await applyAnswer(stopped, answer);
    return;
  }
  await processRecording(stopped, "");
}

async function applyAnswer(
  stopped: StoppedRecording,
  answer: Pick<V2Result, "transcript" | "output" | "fallback">,
): Promise<void> {
  const mode = enterProcessing(stopped);
  startLiveTrace(stopped);
  state.currentMode = "transcription";
  void stopped.getAudioAttachment();
  const { fallbackMessage, llmOutput, transcript } = normalizeDictationCloudOutput({
    transcript: answer.transcript?.text,
    llmOutput: answer.output.content,
    fallback: answer.fallback,
  });
  if (!llmOutput) throw new Error(FRIENDLY_NO_VOICE_MESSAGE);
  if (goesToChat(stopped)) {
    const context = requestCopilotContext(stopped);
    await handOverToChat(stopped, context, Promise.resolve({ text: transcript }));
    return;
  }
  stopped.result = {
    ...createEmptyPipelineResult("cloud"),
    rawText: transcript,
    cleanedText: transcript,
    llmInputText: transcript,
    llmOutput: mode === "transcription" ? "" : llmOutput,
    finalText: llmOutput,
    infoMessage: fallbackMessage,
    cleanupKind: mode === "dictation" ? "cloud-model" : "none",
    copilotOutputType: answer.output.delivery === "display" ? "display" : "paste",
  };
  reportUnfinishedCleanup(stopped);
}
