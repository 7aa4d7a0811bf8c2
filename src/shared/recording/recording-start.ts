import { createLiveTranscriptPreviewPublisher } from "../audio/live-transcript-preview.ts";
import {
  acquireQuickRecordingMediaStream,
  releaseQuickRecordingMicrophoneInternal,
} from "../audio/microphone.ts";
import { createLiveSpeechActivityMonitor } from "../audio/speech-activity.ts";
import { kickOffAuthRefreshPreflight } from "../cloud/account-refresh.ts";
import { createCloudExecutionSession } from "../cloud/execution-session.ts";
import {
  getTranscriptionRoutingMode,
  shouldKickOffCloudAuthPreflight,
  shouldUseCloudCopilotPipeline,
  shouldUseCloudDictationPipeline,
} from "../cloud/routing.ts";
import { appendTraceDetailTiming } from "../history/history-entry-payload.ts";
import type { TraceDetail } from "../history/trace-detail.ts";
import { LOCAL_DICTATION_MODEL_IDS } from "../settings/local-model-ids.ts";
import {
  createBatchCopilotScreenshotSnapshot,
  startCopilotPrefetchDuringRecording,
} from "../voice/absent-features.ts";
import { buildCopilotAppBadge } from "../voice/app-badge.ts";
import { playSoundAndWait } from "../voice/cues.ts";
import { appendTraceDetails } from "../voice/diagnostics.ts";
import { setError, setStatus } from "../voice/dictation-panel.ts";
import { getOverlayMode } from "../voice/indicator-payloads.ts";
import {
  publishQuickLiveTranscriptPreviewState,
  publishQuickProcessingOverlayState,
  publishQuickRecordingOverlayState,
  publishQuickStartingOverlayState,
  setCopilotOverlayOptions,
  startOverlayWaveformLevelMonitor,
} from "../voice/overlay-publication.ts";
import { pickMimeType } from "../voice/recording-format.ts";
import {
  clearActiveRecordingSessionState,
  isCopilotTask,
  normalizeTriggerContext,
  setActiveRecordingSessionState,
} from "../voice/recording-session.ts";
import { createVoiceRequestId } from "../voice/request-id.ts";
import { recordingLifecycle, START_SOUND_SRC, state } from "../voice/runtime-state.ts";
import {
  createRecordingStartCanceledError,
  VoiceSessionStartupError,
} from "../voice/start-errors.ts";
import type { TriggerInput, VoiceSessionTask } from "../voice/voice-types.ts";
import { recordingAudioDucking } from "./audio-ducking.ts";
import { createLocalRealtimeCapture } from "./local-realtime-capture.ts";
import {
  clearMutableRecordingCaptureState,
  hasLaterStart,
  type LocalRecording,
} from "./local-recording.ts";
import { requestCaptureFailureStop } from "./recording-endings.ts";
import { handleQuickRecordingStop } from "./recording-stop.ts";

const START_CUE_WAIT_MS = 1200;
/** Local speech keeps its compressed copy in pieces; a batch recording stays in the recorder. */
const LOCAL_COPY_INTERVAL_MS = 1000;

export interface RecordingStartOptions {
  triggerContext?: TriggerInput | null;
  requestId?: string;
  signal?: AbortSignal | null;
}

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

function createRecording(
  { triggerContext, requestId }: RecordingStartOptions,
  signal: AbortSignal | null,
  { localModel }: CapturePlan,
): LocalRecording {
  const id = requestId?.trim() || createVoiceRequestId();
  const stageTimings: TraceDetail[] = [];
  const preview = createLiveTranscriptPreviewPublisher((text, { final }) => {
    // A preview that outlives its recording would become the words of the next one.
    if (state.activeVoiceAbortController?.signal !== signal) return;
    state.liveTranscriptPreview = text;
    state.liveTranscriptPreviewFinal = final;
    publishQuickLiveTranscriptPreviewState();
  });
  const recording: LocalRecording = {
    requestId: id,
    signal,
    trigger: normalizeTriggerContext(triggerContext ?? state.pendingTriggerContext),
    modeAtStart: state.currentMode,
    stageTimings,
    preview,
    localSpeech: localModel
      ? createLocalRealtimeCapture({
          requestId: id,
          model: localModel,
          signal,
          stageTimings,
          preview,
          onFailure: (failure) => requestCaptureFailureStop(recording, failure),
        })
      : null,
    audioChunks: [],
    recorder: null,
    startedAtMs: Date.now(),
    speechMonitor: null,
    cloudSession: null,
    captureFailure: null,
    stopWatchingTracks: () => {},
  };
  return recording;
}

function showStarting(): void {
  setStatus("Starting...", "processing");
  publishQuickStartingOverlayState(getOverlayMode(state.currentMode), {
    statusText: "Starting...",
  });
}

function showRecording(): void {
  setStatus("Recording...", `recording-${state.currentMode}`);
  publishQuickRecordingOverlayState();
}

/** Chromium refuses an unplugged device with an empty message; the name is all it says. */
function messageOf(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  return failure.message || failure.name;
}

async function takeMicrophone(recording: LocalRecording): Promise<MediaStream> {
  const startedAtMs = Date.now();
  try {
    const stream = await acquireQuickRecordingMediaStream(recording.stageTimings, {
      ...(recording.signal && { signal: recording.signal }),
    });
    appendTraceDetailTiming(recording.stageTimings, "microphone_acquisition", startedAtMs);
    return stream;
  } catch (failure) {
    const message = messageOf(failure);
    console.error("Microphone acquisition failed:", message);
    if (!hasLaterStart(recording)) clearMutableRecordingCaptureState();
    throw new VoiceSessionStartupError(`Microphone access failed: ${message}`, {
      code: "microphone_access_failed",
      title: "Microphone error",
      dedupeKey: "recording:mic_access_failed",
    });
  }
}

function publishTransport(plan: CapturePlan, task: VoiceSessionTask): void {
  const isBatch = plan.needsCloudSession && task !== "copilotChat";
  if (!isBatch && !plan.localModel) return;
  setActiveRecordingSessionState({
    modeName: state.currentMode,
    transport: plan.localModel ? "local-realtime" : "batch",
    acknowledgedMode: state.currentMode,
  });
}

function watchTracks(recording: LocalRecording, stream: MediaStream): void {
  const watching = new AbortController();
  const onEnded = () => {
    if (!state.isRecording) return;
    requestCaptureFailureStop(recording, {
      message: "Microphone capture stopped unexpectedly.",
      title: "Microphone disconnected",
      dedupeKey: "recording:audio_track_ended",
    });
  };
  for (const track of stream.getAudioTracks()) {
    track.addEventListener("ended", onEnded, { signal: watching.signal });
  }
  recording.stopWatchingTracks = () => watching.abort();
}

function createRecorder(recording: LocalRecording, stream: MediaStream): MediaRecorder {
  const mimeType = pickMimeType();
  const recorder = new MediaRecorder(stream, mimeType ? { mimeType } : {});
  const isCapturing = () => state.isRecording && !recording.captureFailure;
  recorder.ondataavailable = ({ data }) => {
    if (data.size > 0) recording.audioChunks.push(data);
  };
  recorder.onpause = () => {
    if (!isCapturing()) return;
    setStatus("Recording paused...", "processing");
    publishQuickProcessingOverlayState(getOverlayMode(state.currentMode), "Recording paused...");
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
  recorder.onstop = () => void handleQuickRecordingStop(recording);
  appendTraceDetailTiming(recording.stageTimings, "media_recorder_init", Date.now());
  return recorder;
}

async function startCapture(
  recording: LocalRecording,
  plan: CapturePlan,
  stream: MediaStream,
): Promise<void> {
  publishTransport(plan, recording.modeAtStart);
  const recorder = createRecorder(recording, stream);
  recording.recorder = recorder;
  state.mediaRecorder = recorder;
  watchTracks(recording, stream);
  showStarting();
  recording.startedAtMs = Date.now();
  if (plan.isTranscribedLocally && !recording.localSpeech) {
    throw new Error(
      "Choose a supported local dictation option before starting Local transcription.",
    );
  }
  await recording.localSpeech?.start();
  // While the model loaded, the user may have cancelled, and even started anew.
  if (recordingLifecycle.phase !== "preparing" || hasLaterStart(recording)) {
    throw createRecordingStartCanceledError();
  }
  if (recording.localSpeech) recorder.start(LOCAL_COPY_INTERVAL_MS);
  else recorder.start();
  appendTraceDetailTiming(recording.stageTimings, "recording_started", recording.startedAtMs);
}

/** Gives back what a start has taken, unless a later start holds it by now. */
function abandonStart(recording: LocalRecording): void {
  recording.stopWatchingTracks();
  recording.localSpeech?.cancel().catch(() => {});
  if (hasLaterStart(recording)) return;
  clearMutableRecordingCaptureState();
  clearActiveRecordingSessionState();
  state.mediaRecorder = null;
  releaseQuickRecordingMicrophoneInternal({ force: true });
}

function toStartFailure(recording: LocalRecording, failure: unknown): VoiceSessionStartupError {
  if (recording.signal?.aborted) return createRecordingStartCanceledError();
  if (failure instanceof VoiceSessionStartupError) return failure;
  return new VoiceSessionStartupError(`Recording failed to start: ${messageOf(failure)}`, {
    code: "recorder_start_failed",
    title: "Recording failed",
    dedupeKey: "recording:start_failed",
  });
}

/** Refreshes the sign-in while the user speaks, so that the upload finds a fresh one. */
function createAuthPreflight({ modeAtStart, stageTimings }: LocalRecording): () => void {
  let isAsked = false;
  return () => {
    if (isAsked || !shouldKickOffCloudAuthPreflight(modeAtStart)) return;
    isAsked = true;
    void kickOffAuthRefreshPreflight({
      onTraceStage: (stage) => appendTraceDetails(stageTimings, [stage]),
    });
  };
}

function prepareCloudSession(recording: LocalRecording): void {
  const { modeAtStart, requestId, signal, stageTimings } = recording;
  const session = createCloudExecutionSession({
    task: modeAtStart === "copilotChat" ? "transcription" : modeAtStart,
    traceId: requestId,
    signal,
  });
  recording.cloudSession = session;
  session.then(
    ({ traceDetails }) => appendTraceDetails(stageTimings, traceDetails),
    (failure) =>
      console.warn("Cloud execution session creation failed in background:", messageOf(failure)),
  );
}

function captureCopilotContext(recording: LocalRecording): void {
  const prefetch = startCopilotPrefetchDuringRecording();
  const showBadge = (appBadge: ReturnType<typeof buildCopilotAppBadge>) => {
    if (state.mediaRecorder !== recording.recorder || !isCopilotTask(state.currentMode)) return;
    setCopilotOverlayOptions({ appBadge });
    publishQuickRecordingOverlayState("copilot");
  };
  prefetch.windowInfoPromise
    .then(async (windowInfo) => {
      showBadge(buildCopilotAppBadge(windowInfo, null));
      const seed = await prefetch.screenshotPromise;
      if (seed) showBadge(buildCopilotAppBadge(windowInfo, seed));
    })
    .catch((failure) => console.warn("Copilot prefetch app badge failed:", messageOf(failure)));
}

/** The cue comes first, so that it is not taken for another application's sound. */
async function playCueAndDuckOthers(): Promise<void> {
  if (state.config?.app.audioCues.start !== false) {
    await playSoundAndWait(START_SOUND_SRC, { maxWaitMs: START_CUE_WAIT_MS });
  }
  if (!state.isRecording) return;
  const { platform, supported, active } = await recordingAudioDucking.getPlaybackActivity();
  const isWanted = platform === "win32" ? supported && active : recordingAudioDucking.shouldMute();
  if (!isWanted || !state.isRecording) return;
  await recordingAudioDucking.acquire();
}

function startBackgroundWork(recording: LocalRecording, plan: CapturePlan): void {
  const task = recording.modeAtStart;
  const refreshSignIn = createAuthPreflight(recording);
  recording.speechMonitor = createLiveSpeechActivityMonitor(state.mediaStream, {
    onSpeechDetected: refreshSignIn,
  });
  if (!recording.speechMonitor.canDetermineSilence() || plan.needsCloudSession) refreshSignIn();

  if (isCopilotTask(task)) captureCopilotContext(recording);
  else clearMutableRecordingCaptureState();
  if (state.activeRecordingTransport === "batch" && task !== "copilotChat") {
    createBatchCopilotScreenshotSnapshot();
  }
  if (plan.needsCloudSession) prepareCloudSession(recording);
  playCueAndDuckOthers().catch((failure) =>
    console.debug("System audio ducking setup failed (non-critical):", messageOf(failure)),
  );
}

/** Resolves once the microphone is being recorded; everything slower runs beside the recording. */
export async function startRecording(options: RecordingStartOptions = {}): Promise<void> {
  if (state.isRecording || state.isProcessing) return;
  const signal = options.signal ?? state.activeVoiceAbortController?.signal ?? null;
  if (signal?.aborted) throw createRecordingStartCanceledError();
  setError("");
  recordingLifecycle.setStopIntent("process");

  const startedAtMs = Date.now();
  const plan = planCapture(state.currentMode);
  const recording = createRecording(options, signal, plan);
  state.activeVoiceRequestId = recording.requestId;
  state.pendingTriggerContext = null;
  if (recording.trigger) {
    const { triggeredAtMs } = recording.trigger;
    appendTraceDetailTiming(
      recording.stageTimings,
      "trigger_to_record_start",
      triggeredAtMs,
      startedAtMs,
    );
  }
  if (typeof MediaRecorder !== "function" && !plan.mightUseCloudSession) {
    clearMutableRecordingCaptureState();
    throw new VoiceSessionStartupError("The media recorder is not supported in this environment.", {
      code: "media_recorder_unsupported",
      dedupeKey: "recording:media_recorder_unsupported",
    });
  }
  if (isCopilotTask(recording.modeAtStart)) {
    const includeScreenshot = state.config?.app.copilot.includeScreenshot !== false;
    setCopilotOverlayOptions({ includeScreenshot });
  }
  showStarting();
  const stream = await takeMicrophone(recording);
  try {
    await startCapture(recording, plan, stream);
  } catch (failure) {
    abandonStart(recording);
    throw toStartFailure(recording, failure);
  }
  recordingLifecycle.markRecording();
  state.liveTranscriptPreviewFinal = false;
  showRecording();
  startOverlayWaveformLevelMonitor();
  startBackgroundWork(recording, plan);
}
