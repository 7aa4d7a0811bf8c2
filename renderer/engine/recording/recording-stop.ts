import { normalizeMutableVoiceSessionTask } from "../../../src/shared/engine/session-model.ts";
import type {
  VoiceExecutionTask,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { appendTraceDetailTiming } from "../../../src/shared/history/history-entry-payload.ts";
import { setLiveTrace } from "../../../src/shared/history/live-trace.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { releaseMicrophoneAfterRecording } from "../audio/microphone.ts";
import { maybeShowAccountLimitToast } from "../cloud/account-refresh.ts";
import {
  getExecutionModeForRequestMode,
  getTranscriptionRoutingMode,
  shouldUseCloudDictationPipeline,
} from "../cloud/routing.ts";
import { transcribeAudio } from "../cloud/transcribe-audio.ts";
import { buildPanelInitialScreenshots } from "../copilot/panel-screenshots.ts";
import { getOverlayMode } from "../pill/indicator-payloads.ts";
import {
  publishQuickProcessingOverlayState,
  stopOverlayWaveformLevelMonitor,
} from "../pill/overlay-publication.ts";
import { showRuntimeFailureToast, showRuntimeToast } from "../pill/toasts.ts";
import { appendTraceDetails } from "../session/diagnostics.ts";
import { setError, setStatus } from "../state/dictation-panel.ts";
import { recordingLifecycle, state } from "../state/runtime-state.ts";
import { recordingAudioDucking } from "./audio-ducking.ts";
import { awaitWithTimeout } from "./await-with-timeout.ts";
import {
  type CopilotContextRequest,
  collectCopilotContext,
  handOverToChat,
  opensChatFromCopilot,
  requestCopilotContext,
  usesCloudCopilot,
} from "./copilot-processing.ts";
import { runProcessingPipeline, type Transcript } from "./processing-pipeline.ts";
import {
  finalizeFailedCapture,
  finishCanceledRecording,
  finishEmptyRecording,
  finishSilentRecording,
  RECORDING_TOO_SHORT_MESSAGE,
  shouldBypassRecordingProcessing,
  shouldCancelRecordingForDuration,
} from "./recording-endings.ts";
import {
  deliverResult,
  finishProcessedRecording,
  handleProcessingFailure,
  logCopilotDelivery,
} from "./recording-finish.ts";
import { isCopilotTask } from "./recording-session.ts";
import {
  createStoppedRecording,
  type StoppedRecording,
  wasCanceledWhileProcessing,
} from "./stopped-recording.ts";
import { clearMutableRecordingCaptureState, type VoiceRecording } from "./voice-recording.ts";

const DICTATION_WINDOW_INFO_WAIT_MS = 750;

export function resolveRecordingModeAtStop({
  activeRecordingMode,
  currentMode,
  modeAtStart,
}: Record<"activeRecordingMode" | "currentMode" | "modeAtStart", unknown>): VoiceSessionTask {
  return (
    normalizeMutableVoiceSessionTask(activeRecordingMode) ??
    normalizeMutableVoiceSessionTask(currentMode) ??
    normalizeMutableVoiceSessionTask(modeAtStart) ??
    "transcription"
  );
}

/** What was recognised while the user spoke. */
interface LiveSpeech {
  text: string;
  finalizationMs: number | null;
  failure: unknown;
}

const NO_LIVE_SPEECH: LiveSpeech = { text: "", finalizationMs: null, failure: null };

async function finishLocalSpeech({ localSpeech }: VoiceRecording): Promise<LiveSpeech> {
  if (!localSpeech) return NO_LIVE_SPEECH;
  const startedAtMs = Date.now();
  let text = "";
  let failure: unknown = null;
  try {
    if (shouldBypassRecordingProcessing(state.pendingStopIntent)) await localSpeech.cancel();
    else text = await localSpeech.stop();
  } catch (error) {
    failure = error ?? new Error("Local realtime transcription finalization failed.");
  }
  if (text) localSpeech.publishPreview(text, { final: true });
  return { text, finalizationMs: Date.now() - startedAtMs, failure };
}

async function receiveCloudSession(stopped: StoppedRecording): Promise<void> {
  try {
    const session = await stopped.recording.cloudSession;
    stopped.batchSession = session?.transport === "batch" ? session : null;
  } catch (failure) {
    throw new Error(`Cloud recording session failed to start: ${errorMessage(failure)}`);
  }
}

export function heardNobody({ speechMonitor }: VoiceRecording): boolean {
  return speechMonitor?.canDetermineSilence() === true && !speechMonitor.hasSpeech();
}

function showProcessing(mode: VoiceSessionTask, text: string): void {
  setStatus(text, "processing");
  publishQuickProcessingOverlayState(getOverlayMode(mode), text);
}

export function startLiveTrace(stopped: StoppedRecording): void {
  const { mode, recording, requestId } = stopped;
  const { trigger } = recording;
  stopped.traceRun = {
    requestId,
    mode,
    status: "running",
    startedAtMs: trigger?.triggeredAtMs ?? recording.startedAtMs,
    completedAtMs: null,
    triggerSource: trigger?.source ?? "unknown",
    triggerHotkey: trigger?.hotkey ?? "",
    triggerEvent: trigger?.event ?? "",
    traceDetails: recording.stageTimings,
  };
  state.liveTraceRun = stopped.traceRun;
  setLiveTrace(stopped.traceRun);
}

/** Null when one cloud request will hear the audio and write the result in one go. */
function startTranscription(
  stopped: StoppedRecording,
  localText: string,
): Promise<Transcript> | null {
  const { batchSession, recording } = stopped;
  const isCloudDictation = stopped.mode === "dictation" && shouldUseCloudDictationPipeline();
  if (isCloudDictation || usesCloudCopilot(stopped)) return null;
  if (recording.localSpeech) return Promise.resolve({ text: localText });
  const transcript = transcribeAudio(stopped.audio, null, {
    traceId: stopped.requestId,
    executionSessionToken: batchSession?.sessionToken ?? "",
    preparedExecutionSession: batchSession,
    audioDurationMs: stopped.durationMs,
    onTraceStage: (stage) => appendTraceDetails(recording.stageTimings, [stage]),
    signal: recording.signal,
  });
  // It may fail while the context is still being awaited; whoever awaits it reports that.
  transcript.catch(() => {});
  return transcript;
}

async function runPipeline(
  stopped: StoppedRecording,
  mode: VoiceExecutionTask,
  transcriptPromise: Promise<Transcript> | null,
  details: Partial<Parameters<typeof runProcessingPipeline>[0]>,
): Promise<void> {
  const { batchSession, recording } = stopped;
  stopped.result = await runProcessingPipeline({
    transcribeAudio,
    mode,
    audioBlob: stopped.audio,
    audioDurationMs: stopped.durationMs,
    transcriptPromise,
    windowInfo: stopped.windowInfo,
    selectedTextCapture: stopped.selectedTextCapture,
    requestId: stopped.requestId,
    stageTimings: recording.stageTimings,
    isLocalSttExecution: getTranscriptionRoutingMode(null, state) === "local",
    executionSessionToken: batchSession?.sessionToken ?? "",
    preparedExecutionSession: batchSession,
    cleanupRules: state.config?.cleanupRules ?? null,
    localCleanup: state.config?.localCleanup ?? null,
    signal: recording.signal,
    // Without any words there is nothing to deliver.
    throwOnError: true,
    ...details,
  });
}

export function reportFallback(
  { result }: StoppedRecording,
  modeLabel: "Copilot" | "Dictation",
): void {
  if (result.status !== "warning") return;
  const { warningMessage } = result;
  const isExplained = maybeShowAccountLimitToast(warningMessage, { modeLabel });
  // Not the message: a refusal without one brings the service's whole answer, words included.
  const status = result.llmDiagnostics?.httpStatus ?? "no answer";
  console.error(`${modeLabel} pipeline failed; falling back to transcript:`, status);
  const message = `${modeLabel} failed, using transcription. ${warningMessage}`;
  setError(message);
  if (isExplained) return;
  const title = `${modeLabel} fallback`;
  const dedupeKey = `recording:${modeLabel.toLowerCase()}_pipeline_warning`;
  if (result.cleanupKind === "offline-model") {
    // The table of failures would read "offline" as a lost connection.
    showRuntimeToast({ title, message: warningMessage, variant: "warning", dedupeKey });
  } else {
    showRuntimeFailureToast(message, { title, dedupeKey });
  }
}

async function answerCopilotQuestion(
  stopped: StoppedRecording,
  context: CopilotContextRequest,
  transcript: Promise<Transcript> | null,
): Promise<void> {
  await collectCopilotContext(stopped, context);
  const { requestId, screenshotDataUrl, selectedTextCapture, windowInfo } = stopped;
  const contextSelection = { includeScreenshot: stopped.includeScreenshot };
  stopped.streamCopilotDisplayToPanel = usesCloudCopilot(stopped) && stopped.batchSession !== null;
  await runPipeline(stopped, "copilot", transcript, {
    screenshotDataUrl,
    streamCopilotDisplayToPanel: stopped.streamCopilotDisplayToPanel,
    copilotPanelSeed: {
      requestId,
      startedAt: new Date(stopped.stopRequestedAtMs).toISOString(),
      windowInfo,
      screenshotDataUrl,
      initialScreenshots: buildPanelInitialScreenshots(stopped),
      selectedText: selectedTextCapture,
      contextSelection,
    },
  });
  logCopilotDelivery(stopped, "pipeline-result", {
    status: stopped.result.status,
    useCopilotCloudPipeline: usesCloudCopilot(stopped),
    streamCopilotDisplayToPanel: stopped.streamCopilotDisplayToPanel,
  });
  if (!wasCanceledWhileProcessing(stopped)) reportFallback(stopped, "Copilot");
}

async function writeDictation(
  stopped: StoppedRecording,
  mode: "transcription" | "dictation",
  transcript: Promise<Transcript> | null,
  localText: string,
): Promise<void> {
  const { localSpeech, stageTimings } = stopped.recording;
  if (mode === "dictation") {
    const startedAtMs = Date.now();
    stopped.windowInfo = await awaitWithTimeout(
      bridge().getActiveWindowInfo(),
      DICTATION_WINDOW_INFO_WAIT_MS,
      null,
    );
    appendTraceDetailTiming(stageTimings, "dictation_window_info_wait", startedAtMs);
  }
  await runPipeline(stopped, mode, transcript, {
    fallbackTranscript: localText || localSpeech?.text || state.liveTranscriptPreview,
    onStatusUpdate: (text) => showProcessing(mode, text),
  });
  if (mode !== "dictation" || wasCanceledWhileProcessing(stopped)) return;
  reportUnfinishedCleanup(stopped);
  reportFallback(stopped, "Dictation");
}

/** The service sent the words as they were spoken, because rewriting them took too long. */
export function reportUnfinishedCleanup({ result }: StoppedRecording): void {
  showRuntimeToast({
    title: "Dictation fallback",
    message: result.infoMessage,
    variant: "info",
    durationMs: 2500,
    dedupeKey: "recording:dictation_fallback",
  });
}

/** The user could change the task up to now. */
function fixTask(stopped: StoppedRecording): VoiceSessionTask {
  const { activeRecordingMode, currentMode } = state;
  const { modeAtStart } = stopped.recording;
  const mode = resolveRecordingModeAtStop({ activeRecordingMode, currentMode, modeAtStart });
  stopped.mode = mode;
  stopped.result.executionModeUsed = getExecutionModeForRequestMode(mode);
  return mode;
}

export function enterProcessing(stopped: StoppedRecording): VoiceSessionTask {
  const { recording } = stopped;
  const mode = fixTask(stopped);
  showProcessing(mode, isCopilotTask(mode) ? "Processing..." : "Transcribing...");
  appendTraceDetailTiming(
    recording.stageTimings,
    "recording_capture",
    recording.startedAtMs,
    stopped.processingStartedAtMs,
  );
  return mode;
}

/** Turns the whole recording into its result; the words may be known already. */
export async function processRecording(
  stopped: StoppedRecording,
  localText: string,
): Promise<void> {
  await receiveCloudSession(stopped);
  const mode = enterProcessing(stopped);
  const transcript = startTranscription(stopped, localText);
  const context = isCopilotTask(mode) ? requestCopilotContext(stopped) : null;
  startLiveTrace(stopped);
  clearMutableRecordingCaptureState();
  state.currentMode = "transcription";
  void stopped.getAudioAttachment();

  if (mode === "transcription" || mode === "dictation") {
    await writeDictation(stopped, mode, transcript, localText);
  } else if (context && (mode === "copilotChat" || opensChatFromCopilot(stopped))) {
    await handOverToChat(stopped, context, transcript);
  } else if (context) {
    await answerCopilotQuestion(stopped, context, transcript);
  }
}

function endCanceledProcessing(stopped: StoppedRecording): void {
  Object.assign(stopped.result, {
    status: "cancelled",
    errorMessage: "Recording canceled.",
    warningMessage: "",
    finalText: "",
  });
  if (stopped.hasTimedOut) {
    finishCanceledRecording(stopped, "Transcription timed out. Please try again.", {
      title: "Transcription timed out",
      dedupeKey: "recording:processing_timeout",
    });
  } else {
    finishCanceledRecording(stopped, "Recording canceled.");
  }
}

type Process = (stopped: StoppedRecording) => Promise<void>;

async function processAndDeliver(
  stopped: StoppedRecording,
  speech: LiveSpeech,
  process: Process,
): Promise<void> {
  let { failure } = speech;
  // A request that fails before its task matters is tried again under the one it had in the end.
  fixTask(stopped);
  try {
    if (!failure) await process(stopped);
  } catch (error) {
    failure = error;
  }
  // The live words may be all that is left of it: sound is kept only for those who want that.
  if (failure || stopped.hasTimedOut) stopped.result.rawText ||= speech.text;
  if (wasCanceledWhileProcessing(stopped)) endCanceledProcessing(stopped);
  else if (failure) handleProcessingFailure(stopped, failure);
  else await deliverResult(stopped).catch((error) => handleProcessingFailure(stopped, error));
  finishProcessedRecording(stopped);
}

/** Runs once, when the recorder has handed over its last piece, and ends the request. */
export async function handleQuickRecordingStop(recording: VoiceRecording): Promise<void> {
  recording.stopWatchingTracks();
  if (recording.captureFailure) {
    finalizeFailedCapture(recording, recording.captureFailure);
    return;
  }
  const stopRequestedAtMs = state.pendingStopRequestedAtMs ?? Date.now();
  const speech = await finishLocalSpeech(recording);
  await endRecording(recording, stopRequestedAtMs, speech, (stopped) =>
    processRecording(stopped, speech.text),
  );
}

/** Ends a request whose audio is complete, in the one way that its stop and its sound allow. */
export async function endRecording(
  recording: VoiceRecording,
  stopRequestedAtMs: number,
  speech: LiveSpeech,
  process: Process,
): Promise<void> {
  // Read only now: the user may have cancelled while the last words were being recognised.
  const stopIntent = state.pendingStopIntent;
  recordingLifecycle.setStopIntent("process");
  recordingLifecycle.markFinalizing();
  stopOverlayWaveformLevelMonitor();
  const stopped = createStoppedRecording(recording, stopRequestedAtMs, stopIntent);
  stopped.localFinalizationMs = speech.finalizationMs;

  if (shouldBypassRecordingProcessing(stopIntent)) {
    finishCanceledRecording(stopped, "Recording canceled.");
    return;
  }
  if (!speech.failure && shouldCancelRecordingForDuration(stopped.durationMs)) {
    finishCanceledRecording(stopped, RECORDING_TOO_SHORT_MESSAGE, {});
    return;
  }
  state.pendingStopTriggerContext = null;
  state.pendingStopRequestedAtMs = null;
  void recordingAudioDucking.release();
  releaseMicrophoneAfterRecording();

  // Recognised words count as voice, however softly they were spoken.
  const hasOutcome = Boolean(speech.failure || speech.text);
  if (!hasOutcome && heardNobody(recording)) finishSilentRecording(stopped);
  else if (!hasOutcome && stopped.audio.size === 0) finishEmptyRecording(stopped);
  else await processAndDeliver(stopped, speech, process);
}
