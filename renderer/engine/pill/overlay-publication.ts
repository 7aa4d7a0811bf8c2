/*
 * Tells the pill what to show, from the runtime state and over the bridge. Setters change one part
 * of the state and call publishOverlayState, which queues a microtask; describePill then reads the
 * state afresh, so changes made in between go out as one message. Two things skip that queue: the
 * first "Starting..." pill, and the waveform levels, which have a channel of their own. The
 * application badge comes in steps, each checked against the recording it was read for. The level
 * monitor is shared, and must be stopped before another stream can be measured.
 */
import { canSeeFrontWindow } from "../../../src/shared/copilot/window-sight.ts";
import type { VoiceSessionTask } from "../../../src/shared/engine/voice-types.ts";
import { getUserFacingError } from "../../../src/shared/errors/user-facing-error.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type {
  IndicatorState,
  OverlayAppBadge,
} from "../../../src/shared/overlay/overlay-session.ts";
import {
  createLiveMicrophoneLevelMonitor,
  type MicrophoneLevelMonitor,
  normalizeWaveformLevel,
} from "../audio/level-meter.ts";
import { findWindowSource, readFrontWindow } from "../copilot/active-window-source.ts";
import { getCopilotAvailability } from "../state/copilot-availability.ts";
import { onStatusChange } from "../state/dictation-panel.ts";
import { resetImproveWriting } from "../state/improve-writing.ts";
import {
  getAwaitedRecording,
  isCurrent,
  isInPanel,
  recordingLifecycle,
  state,
} from "../state/runtime-state.ts";
import { getActiveTask } from "../state/task.ts";
import { logLatchDiagnostic } from "../state/trigger.ts";
import type { CopilotOverlayOptions, VoiceRecording } from "../state/voice-recording.ts";
import { buildCopilotAppBadge } from "./app-badge.ts";
import {
  buildVoiceProcessingIndicatorPayload,
  buildVoiceRecordingIndicatorPayload,
  buildVoiceStartingIndicatorPayload,
  type IndicatorOptions,
  type IndicatorStatus,
} from "./indicator-payloads.ts";

/** A little faster than the pill draws: each level that it never shows would cost three processes. */
const WAVEFORM_MONITOR_OPTIONS = {
  updateIntervalMs: 60,
  analyserFftSize: 1024,
  smoothingTimeConstant: 0.15,
  levelGain: 18,
  levelSmoothing: 0.48,
};

let levelMonitor: MicrophoneLevelMonitor | null = null;
let lastDiagnosticKey = "";
let meetingPill: IndicatorState | null = null;
let isPublishing = false;
let handledTrigger = 0;

/**
 * The recording given may be an older one than state.recording, but the status text and the
 * rewrite switch are the same for both. Without a mode of its own it takes the active task, and
 * without a requestId there is no request.
 */
function getIndicatorOptions(recording = state.recording): IndicatorOptions & IndicatorStatus {
  const { available, reason } = getCopilotAvailability();
  const modeName = recording.activeRecordingMode ?? getActiveTask();
  const { requestId, route, startedAtMs } = recording;
  return {
    modeName,
    transport: recording.activeRecordingTransport,
    copilotAvailable: available,
    copilotUnavailableReason: reason,
    improveWritingEnabled: state.overlayImproveWritingEnabled,
    liveTranscriptPreview: recording.liveTranscriptPreview,
    liveTranscriptPreviewFinal: recording.liveTranscriptPreviewFinal,
    request: requestId ? { id: requestId, task: modeName, route, startedAtMs } : null,
    latched: recording.overlayRecordingLatched,
    appBadge: recording.overlayAppBadge,
    copilotOptions: recording.overlayCopilotOptions,
    refusal: recording.refusal ? getUserFacingError(recording.refusal).title : "",
    statusText: state.dictationStatusText,
    statusTooltip: recording.localSpeech?.isLoading
      ? "Loading local model"
      : state.dictationStatusTooltip,
  };
}

/** What was said last is over, or is answered in the panel. */
const isAtRest = (): boolean => !recordingLifecycle.isBusy || isInPanel(state.recording);

/** The whole pill, told by the state alone. */
function describePill(): IndicatorState {
  const { phase, stopIntent } = recordingLifecycle;
  const awaited = getAwaitedRecording();
  // At rest, a meeting's pill goes before a text that is still awaited, and an awaited text that
  // belongs to the panel leaves the pill idle.
  if (isAtRest()) {
    if (meetingPill) return meetingPill;
    if (awaited && !isInPanel(awaited)) {
      return buildVoiceProcessingIndicatorPayload(getIndicatorOptions(awaited));
    }
    return { phase: "idle", mode: "none", text: state.dictationStatusText, overlay: {} };
  }
  if (phase === "preparing") return buildVoiceStartingIndicatorPayload(getIndicatorOptions());
  // The phase can still be "recording" after a cancel, so this must come before the checks below,
  // which would show it as processing or as still running.
  if (phase === "recording" && stopIntent === "cancel") {
    const pill = buildVoiceRecordingIndicatorPayload(getIndicatorOptions());
    return { ...pill, overlay: { ...pill.overlay, isOver: true } };
  }
  // Phase and status may differ: while the status doesn't begin with "recording", even the
  // recording phase is shown as processing.
  const isCapturing = state.dictationStatusState.startsWith("recording");
  if (phase === "finalizing" || !isCapturing) {
    // With nothing awaited, undefined lets the default parameter of getIndicatorOptions choose
    // state.recording.
    const shown = phase === "finalizing" ? awaited : state.recording;
    return buildVoiceProcessingIndicatorPayload(getIndicatorOptions(shown));
  }
  return buildVoiceRecordingIndicatorPayload(getIndicatorOptions());
}

function logChange({ phase, mode, overlay }: IndicatorState): void {
  if (phase !== "recording" || !overlay) return;
  const { includeScreenshot, latched, transport } = overlay;
  // An undefined includeScreenshot counts as true here, so a change between the two logs nothing.
  const key = [phase, mode, transport, latched, includeScreenshot !== false].join("|");
  if (key === lastDiagnosticKey) return;
  lastDiagnosticKey = key;
  logLatchDiagnostic("runtime_overlay_publish", {
    overlayState: phase,
    overlayMode: mode,
    overlayLatched: latched,
    overlayTransport: transport,
    includeScreenshot,
  });
}

/** To be called after any change that the pill shows. It is drawn once per run of work. */
export function publishOverlayState(): void {
  if (isPublishing) return;
  isPublishing = true;
  queueMicrotask(() => {
    // Lowered before the pill is built: a publication asked for from here on gets a microtask of
    // its own, and an error in describePill can't block later ones.
    isPublishing = false;
    const pill = describePill();
    logChange(pill);
    bridge().setIndicatorState?.({ ...pill, overlay: { ...pill.overlay, handledTrigger } });
  });
}

/** The key listener waits to hear what came of its gestures, above all whether one latched anything. */
export function publishHandledTrigger(triggerNumber: number): void {
  // Sent again with each queued pill until a newer number comes. If 7 and 8 are handled within one
  // run of work, only 8 is sent.
  handledTrigger = triggerNumber;
  publishOverlayState();
}

onStatusChange(publishOverlayState);

/** What the pill shows during a meeting while nobody dictates. */
export function setMeetingPill(pill: IndicatorState | null): void {
  meetingPill = pill;
  // During a dictation it is only stored; describePill takes it up at the next publication at
  // rest.
  if (isAtRest()) publishOverlayState();
}

/** At once, before anything is asked or opened: the user must see that the press was felt. */
export function publishQuickStartingOverlayState(
  task: VoiceSessionTask,
  { latched }: { latched: boolean },
): void {
  // The state itself is left alone, so the next queued publication replaces this text with
  // whatever the state tells by then.
  const statusText = "Starting...";
  bridge().setIndicatorState?.(
    buildVoiceStartingIndicatorPayload({
      ...getIndicatorOptions(),
      modeName: task,
      latched,
      statusText,
      statusTooltip: "",
    }),
  );
}

export function setCopilotOverlayOptions(patch: Partial<CopilotOverlayOptions>): void {
  const { recording } = state;
  recording.overlayCopilotOptions = { ...recording.overlayCopilotOptions, ...patch };
  publishOverlayState();
}

export function toggleOverlayCopilotScreenshot(): void {
  const { includeScreenshot } = state.recording.overlayCopilotOptions;
  setCopilotOverlayOptions({ includeScreenshot: !includeScreenshot });
}

/**
 * Writes to whatever state.recording is now, so the caller must first make sure that the badge
 * belongs to it.
 */
function storeAppBadge(badge: OverlayAppBadge | null): void {
  state.recording.overlayAppBadge = badge;
  publishOverlayState();
}

/** Shows which application a dictation will go to, first by name and then with its icon. */
export function startOverlayAppBadgeCapture(recording: VoiceRecording): void {
  if (!canSeeFrontWindow()) return;
  const frontWindow = readFrontWindow();
  // The promise itself marks the capture: a later one for the same recording puts another in its
  // place, and show then drops the older one's badges.
  recording.frontWindow = frontWindow;
  const show = (badge: OverlayAppBadge | null) => {
    // A newer capture may have begun, or the recording have ended.
    if (isCurrent(recording) && recording.frontWindow === frontWindow) storeAppBadge(badge);
  };
  show({ iconDataUrl: "", label: "Active app", letter: "", loading: true });
  void frontWindow.then(async (window) => {
    // Without a window this stores null, which takes the placeholder away.
    show(window && buildCopilotAppBadge(window, null));
    // A failed search counts as no source, and the badge without an icon stays.
    const source = await findWindowSource(window).catch(() => null);
    if (source) show(buildCopilotAppBadge(window, source));
  });
}

function setOverlayWaveformLevel(level: number): number {
  state.overlayWaveformLevel = normalizeWaveformLevel(level);
  bridge().setOverlayWaveformLevel?.(state.overlayWaveformLevel);
  return state.overlayWaveformLevel;
}

export function startOverlayWaveformLevelMonitor(): MicrophoneLevelMonitor | null {
  if (levelMonitor) return levelMonitor;
  if (!state.mediaStream) return null;
  setOverlayWaveformLevel(0);
  levelMonitor = createLiveMicrophoneLevelMonitor(state.mediaStream, {
    ...WAVEFORM_MONITOR_OPTIONS,
    onLevel: setOverlayWaveformLevel,
  });
  return levelMonitor;
}

/** Whether a monitor was running. */
export function stopOverlayWaveformLevelMonitor(): boolean {
  const wasRunning = levelMonitor !== null;
  levelMonitor?.dispose();
  levelMonitor = null;
  // Sent even when no monitor was running, so that the last level never lingers after a stop.
  setOverlayWaveformLevel(0);
  return wasRunning;
}

/** What the controller was told about one recording only. */
export function resetQuickRecordingOverlayOptions(): void {
  resetImproveWriting();
}
