import { CloudStreamError } from "../../../src/shared/cloud/v2-stream-reader.ts";
import type { VoiceExecutionTask } from "../../../src/shared/engine/voice-types.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { appendTraceDetailTiming } from "../../../src/shared/history/history-entry-payload.ts";
import { setLiveTrace } from "../../../src/shared/history/live-trace.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { releaseMicrophoneAfterRecording } from "../audio/microphone.ts";
import { awaitWithTimeout } from "../await-with-timeout.ts";
import { maybeShowAccountLimitToast } from "../cloud/account-refresh.ts";
import { type Transcript, transcribeAudio } from "../cloud/transcribe-audio.ts";
import { buildPanelInitialScreenshots } from "../copilot/panel-screenshots.ts";
import { stopOverlayWaveformLevelMonitor } from "../pill/overlay-publication.ts";
import { getRetryAction, showRuntimeFailureToast, showRuntimeToast } from "../pill/toasts.ts";
import { FRIENDLY_NO_VOICE_MESSAGE } from "../session/failure-messages.ts";
import { setError, setStatus, showProgress } from "../state/dictation-panel.ts";
import { getQuickProcessingText, isCopilotTask } from "../state/recording-session.ts";
import { hasAttention, isCurrent, recordingLifecycle, state } from "../state/runtime-state.ts";
import { getRecordingTask, type VoiceRecording } from "../state/voice-recording.ts";
import {
  collectCopilotContext,
  goesToChat,
  handOverToChat,
  isAnsweredHere,
} from "./copilot-processing.ts";
import { createRecognitionLoss } from "./local-realtime-capture.ts";
import {
  type LiveAnswer,
  type ProcessingPipelineRequest,
  runProcessingPipeline,
} from "./processing-pipeline.ts";
import {
  finishCanceledRecording,
  finishEmptyRecording,
  finishSilentRecording,
  keepUnwrittenRecording,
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
import {
  createStoppedRecording,
  type StoppedRecording,
  wasCanceledWhileProcessing,
} from "./stopped-recording.ts";
import { recordingAudioDucking } from "./system-audio-ducking-controller.ts";

export const DICTATION_WINDOW_INFO_WAIT_MS = 750;
const LOCAL_TIMEOUT = "Transcription timed out. Please try again.";
const CLOUD_TIMEOUT = "Transcription took too long and was canceled. Please try again.";

/** What was recognised while the user spoke. */
interface LiveSpeech {
  text: string;
  finalizationMs: number | null;
  failure: unknown;
}

const NO_LIVE_SPEECH: LiveSpeech = { text: "", finalizationMs: null, failure: null };

async function finishLocalSpeech(recording: VoiceRecording): Promise<LiveSpeech> {
  const { captureFailure, localSpeech } = recording;
  if (!localSpeech || shouldBypassRecordingProcessing(recording.stopIntent)) {
    return NO_LIVE_SPEECH;
  }
  if (captureFailure?.isRecognitionLost) {
    const failure = new Error(captureFailure.message);
    return { text: localSpeech.text, finalizationMs: null, failure };
  }
  const startedAtMs = Date.now();
  let text = "";
  let failure: unknown = null;
  try {
    text = await localSpeech.stop();
  } catch (error) {
    failure = error;
    if (!recording.signal.aborted) {
      recording.captureFailure ??= createRecognitionLoss(errorMessage(error), "stop_failed");
    }
  }
  return { text, finalizationMs: Date.now() - startedAtMs, failure };
}

async function receiveCloudSession(stopped: StoppedRecording): Promise<void> {
  try {
    const session = await stopped.recording.cloudSession;
    stopped.preparedExecutionSession = session?.transport === "batch" ? session : null;
  } catch (failure) {
    throw new Error(`Cloud recording session failed to start: ${errorMessage(failure)}`);
  }
}

export function heardNobody({ speechMonitor }: VoiceRecording): boolean {
  return speechMonitor?.canDetermineSilence() === true && !speechMonitor.hasSpeech();
}

function startLiveTrace(stopped: StoppedRecording): void {
  const { mode, recording, traceId } = stopped;
  const { trigger } = recording;
  stopped.traceRun = {
    requestId: traceId,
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

/** What is known of the words before the recording is processed. */
interface HeardWords {
  /** Recognised on this computer. */
  localText?: string;
  liveAnswer?: LiveAnswer | null;
}

/** Null when the answer brings the words along. */
function startTranscription(
  stopped: StoppedRecording,
  { liveAnswer, localText = "" }: HeardWords,
): Promise<Transcript> | null {
  if (liveAnswer) {
    const { transcript = "" } = liveAnswer;
    const text = typeof transcript === "string" ? transcript : transcript.text;
    return goesToChat(stopped) ? Promise.resolve({ text }) : null;
  }
  if (stopped.recording.route === "local") return Promise.resolve({ text: localText });
  if (stopped.mode === "dictation" || isAnsweredHere(stopped)) return null;
  const transcript = transcribeAudio(stopped.audioBlob, stopped);
  // It may fail while the context is still being awaited; whoever awaits it reports that.
  transcript.catch(() => {});
  return transcript;
}

async function runPipeline(
  stopped: StoppedRecording,
  mode: VoiceExecutionTask,
  details: Partial<ProcessingPipelineRequest>,
): Promise<void> {
  const { recording } = stopped;
  stopped.result = await runProcessingPipeline({
    ...stopped,
    transcribeAudio,
    mode,
    selectedText: stopped.selectedTextCapture,
    stageTimings: recording.stageTimings,
    isLocalSttExecution: recording.route === "local",
    cleanupRules: state.config?.cleanupRules ?? null,
    language: state.config?.modes.transcription.transcription.language ?? "auto",
    localCleanup: state.config?.localCleanup ?? null,
    // Without any words there is nothing to deliver.
    throwOnError: true,
    ...details,
  });
}

function reportFallback(stopped: StoppedRecording): void {
  const { mode, result } = stopped;
  if (result.status !== "warning") return;
  const modeLabel = isCopilotTask(mode) ? "Copilot" : "Dictation";
  const { warningMessage } = result;
  const isExplained = maybeShowAccountLimitToast(warningMessage, { modeLabel });
  // Not the message: a refusal without one brings the service's whole answer, words included.
  const status = result.llmDiagnostics?.httpStatus ?? "no answer";
  console.error(`${modeLabel} pipeline failed; falling back to transcript:`, status);
  const message = `${modeLabel} failed, using transcription. ${warningMessage}`;
  if (hasAttention(stopped.recording)) setError(message);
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
  details: Partial<ProcessingPipelineRequest>,
): Promise<void> {
  await collectCopilotContext(stopped);
  // An answer that began to arrive over the live connection goes on in the session that it has.
  const { isAnsweredLive, recording } = stopped;
  stopped.streamDisplayToPanel = !isAnsweredLive && recording.panelAnswer === null;
  await runPipeline(stopped, "copilot", {
    ...details,
    panelSeed: stopped.streamDisplayToPanel
      ? {
          startedAt: new Date(stopped.stopRequestedAtMs).toISOString(),
          initialScreenshots: buildPanelInitialScreenshots(stopped),
          contextSelection: { includeScreenshot: stopped.includeScreenshot },
        }
      : null,
  });
  logCopilotDelivery(stopped, "pipeline-result", {
    status: stopped.result.status,
    useCopilotCloudPipeline: isAnsweredHere(stopped),
    streamCopilotDisplayToPanel: stopped.streamDisplayToPanel,
  });
}

async function writeDictation(
  stopped: StoppedRecording,
  mode: "transcription" | "dictation",
  details: Partial<ProcessingPipelineRequest>,
): Promise<void> {
  const { frontWindow, stageTimings } = stopped.recording;
  if (mode === "dictation") {
    const startedAtMs = Date.now();
    stopped.windowInfo = await awaitWithTimeout(frontWindow, DICTATION_WINDOW_INFO_WAIT_MS, null);
    appendTraceDetailTiming(stageTimings, "dictation_window_info_wait", startedAtMs);
  }
  await runPipeline(stopped, mode, {
    ...details,
    onStatusUpdate: (text) => showProgress(stopped.recording, text),
  });
  if (wasCanceledWhileProcessing(stopped)) return;
  // Pasting nothing would delete what is selected, and empty the clipboard.
  if (!stopped.result.finalText.trim()) throw new Error(FRIENDLY_NO_VOICE_MESSAGE);
  reportUnfinishedCleanup(stopped);
}

/** The service sent the words as they were spoken, because rewriting them took too long. */
function reportUnfinishedCleanup({ result }: StoppedRecording): void {
  showRuntimeToast({
    title: "Dictation fallback",
    message: result.infoMessage,
    variant: "info",
    durationMs: 2500,
    dedupeKey: "recording:dictation_fallback",
  });
}

/** What needs no answer is done before it arrives: the user waits for what comes after. */
function showProcessing(stopped: StoppedRecording): void {
  const { mode, recording } = stopped;
  showProgress(recording, isCopilotTask(mode) ? "Processing..." : "Transcribing...");
  appendTraceDetailTiming(
    recording.stageTimings,
    "recording_capture",
    recording.startedAtMs,
    stopped.processingStartedAtMs,
  );
  startLiveTrace(stopped);
  void stopped.getAudioAttachment();
}

/** Turns the whole recording into its result; the words may be known already. */
export async function processRecording(
  stopped: StoppedRecording,
  words: HeardWords = {},
): Promise<void> {
  await receiveCloudSession(stopped);
  const { mode, recording } = stopped;
  const { liveAnswer = null } = words;
  stopped.isAnsweredLive = liveAnswer !== null && !(liveAnswer instanceof CloudStreamError);
  const transcriptPromise = startTranscription(stopped, words);
  if (isCurrent(recording)) state.currentMode = "transcription";

  const details = {
    transcriptPromise,
    liveAnswer,
    fallbackTranscript:
      words.localText || recording.localSpeech?.text || recording.liveTranscriptPreview,
  };
  if (mode === "transcription" || mode === "dictation") {
    await writeDictation(stopped, mode, details);
  } else if (goesToChat(stopped)) {
    await handOverToChat(stopped, transcriptPromise);
  } else {
    await answerCopilotQuestion(stopped, details);
  }
  if (!wasCanceledWhileProcessing(stopped)) reportFallback(stopped);
}

function endCanceledProcessing(stopped: StoppedRecording): void {
  const { hasTimedOut, recording, result, traceId } = stopped;
  const timeout = recording.cloud ? CLOUD_TIMEOUT : LOCAL_TIMEOUT;
  const message = hasTimedOut ? timeout : recording.interruption || "Recording canceled.";
  Object.assign(result, {
    status: hasTimedOut ? "error" : "cancelled",
    errorMessage: message,
    warningMessage: "",
    // For the history only.
    finalText: result.finalText || result.rawText,
  });
  const toast = {
    title: "Transcription timed out",
    durationMs: 7000,
    dedupeKey: "recording:processing_timeout",
    // Another try is made in the cloud, which is not where this one was to be heard.
    action: recording.cloud && getRetryAction(traceId),
  };
  finishCanceledRecording(stopped, message, hasTimedOut ? toast : null);
}

type Process = (stopped: StoppedRecording) => Promise<void>;

async function processAndDeliver(
  stopped: StoppedRecording,
  speech: LiveSpeech,
  process: Process,
): Promise<void> {
  const { turn } = stopped.recording;
  let { failure } = speech;
  try {
    if (!failure) {
      showProcessing(stopped);
      await process(stopped);
    }
  } catch (error) {
    failure = error;
  }
  // What comes now is up to the user, who may hold the next sentence's key for long.
  stopped.endTimeLimit();
  await turn;
  // The words may be all that is left of it: sound is kept only for those who want that.
  const { transcript } = Object(failure) as { transcript?: unknown };
  if (failure || stopped.hasTimedOut) {
    stopped.result.rawText ||= trimmed(transcript) || speech.text;
  }
  if (wasCanceledWhileProcessing(stopped)) endCanceledProcessing(stopped);
  else if (failure) handleProcessingFailure(stopped, failure);
  else await deliverResult(stopped).catch((error) => handleProcessingFailure(stopped, error));
  finishProcessedRecording(stopped);
}

/** As soon as the last sound is taken: whoever has stopped must not be heard any longer. */
export function closeMicrophone(recording: VoiceRecording): void {
  if (!isCurrent(recording)) return;
  void recordingAudioDucking.release();
  releaseMicrophoneAfterRecording();
}

/** Before anything is waited for: from now on a press is meant for the next recording. */
export function enterProcessing(recording: VoiceRecording): void {
  if (!isCurrent(recording)) return;
  stopOverlayWaveformLevelMonitor();
  if (recording.pendingStopRequestedAtMs === null) {
    // Nobody asked for it: the microphone is gone, or the service has refused.
    recording.pendingStopRequestedAtMs = Date.now();
    setStatus(getQuickProcessingText(getRecordingTask(recording)), "processing");
  }
  // A cancelled one is over in a moment, without another pill.
  if (shouldBypassRecordingProcessing(recording.stopIntent)) return;
  recordingLifecycle.markFinalizing();
}

/** Runs once, when the recorder has handed over its last piece, and ends the request. */
export async function handleQuickRecordingStop(recording: VoiceRecording): Promise<void> {
  enterProcessing(recording);
  const speech = await finishLocalSpeech(recording);
  await endRecording(recording, speech, (stopped) =>
    processRecording(stopped, { localText: speech.text }),
  );
}

/** A microphone that drops out ends the recording; what it heard until then is written. */
function reportInterruption({ captureFailure }: VoiceRecording): void {
  if (captureFailure) showRuntimeToast({ ...captureFailure, variant: "warning", cooldownMs: 0 });
}

/** Ends a request whose audio is complete, in the one way that its stop and its sound allow. */
export async function endRecording(
  recording: VoiceRecording,
  speech: LiveSpeech,
  process: Process,
): Promise<void> {
  // Read only now: the user may have cancelled while the last words were being recognised.
  const { stopIntent } = recording;
  recording.stopIntent = "process";
  const stopped = createStoppedRecording(recording, stopIntent);
  stopped.localFinalizationMs = speech.finalizationMs;
  reportInterruption(recording);

  if (shouldBypassRecordingProcessing(stopIntent)) {
    if (recording.interruption && !shouldCancelRecordingForDuration(stopped.audioDurationMs)) {
      const heardText = speech.text || recording.localSpeech?.text;
      keepUnwrittenRecording(stopped, recording.interruption, heardText);
    }
    finishCanceledRecording(stopped, "Recording canceled.");
    return;
  }
  if (!speech.failure && shouldCancelRecordingForDuration(stopped.audioDurationMs)) {
    finishCanceledRecording(stopped, RECORDING_TOO_SHORT_MESSAGE, {});
    return;
  }
  closeMicrophone(recording);

  // Recognised words count as voice, however softly they were spoken.
  const hasOutcome = Boolean(speech.failure || speech.text);
  if (!hasOutcome && heardNobody(recording)) finishSilentRecording(stopped);
  else if (!hasOutcome && stopped.audioBlob.size === 0) finishEmptyRecording(stopped);
  else await processAndDeliver(stopped, speech, process);
}
