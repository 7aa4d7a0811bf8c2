import type {
  RecordingTransport,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import type { OverlayAppBadge } from "../../../src/shared/overlay/overlay-session.ts";
import {
  createLiveMicrophoneLevelMonitor,
  type MicrophoneLevelMonitor,
  normalizeWaveformLevel,
} from "../audio/level-meter.ts";
import type { ScreenshotSeed } from "../copilot/copilot-context.ts";
import {
  applyImproveWriting,
  getEffectiveImproveWritingFromRuntimeConfig,
} from "../state/improve-writing.ts";
import {
  getActiveTask,
  getCopilotAvailability,
  getQuickProcessingText,
  logLatchDiagnostic,
} from "../state/recording-session.ts";
import { isCurrent, recordingLifecycle, state } from "../state/runtime-state.ts";
import type { CopilotOverlayOptions } from "../state/voice-recording.ts";
import {
  buildCopilotAppBadge,
  type DesktopSource,
  selectScreenshotFromSources,
} from "./app-badge.ts";
import {
  buildVoiceProcessingIndicatorPayload,
  buildVoiceRecordingIndicatorPayload,
  buildVoiceStartingIndicatorPayload,
  getOverlayMode,
} from "./indicator-payloads.ts";

const WAVEFORM_MONITOR_OPTIONS = {
  updateIntervalMs: 40,
  analyserFftSize: 1024,
  smoothingTimeConstant: 0.15,
  levelGain: 18,
  levelSmoothing: 0.35,
};

let levelMonitor: MicrophoneLevelMonitor | null = null;
let lastDiagnosticKey = "";

function getAvailabilityDetails() {
  const { available, reason } = getCopilotAvailability();
  return { copilotAvailable: available, copilotUnavailableReason: reason };
}

function getPreviewDetails() {
  return {
    improveWritingEnabled: state.overlayImproveWritingEnabled,
    liveTranscriptPreview: state.liveTranscriptPreview,
    liveTranscriptPreviewFinal: state.liveTranscriptPreviewFinal,
    copilotOptions: getCopilotOverlayOptions(),
  };
}

export function publishQuickStartingOverlayState(
  task: VoiceSessionTask = "transcription",
  {
    latched = state.overlayRecordingLatched,
    statusText = "Starting...",
    statusTooltip = "",
    transport = state.activeRecordingTransport,
  }: {
    latched?: boolean;
    statusText?: string;
    statusTooltip?: string;
    transport?: RecordingTransport | null;
  } = {},
): void {
  bridge().setIndicatorState?.(
    buildVoiceStartingIndicatorPayload({
      modeName: task,
      latched,
      statusText,
      statusTooltip,
      transport,
      ...getAvailabilityDetails(),
      improveWritingEnabled: state.overlayImproveWritingEnabled,
      appBadge: state.overlayAppBadge,
      copilotOptions: getCopilotOverlayOptions(),
    }),
  );
}

export function publishQuickRecordingOverlayState(
  task: VoiceSessionTask = state.currentMode,
  transport: RecordingTransport | null = state.activeRecordingTransport,
): void {
  if (!state.isRecording || Number.isFinite(state.pendingStopRequestedAtMs)) return;
  const payload = buildVoiceRecordingIndicatorPayload({
    modeName: task,
    transport,
    ...getAvailabilityDetails(),
    ...getPreviewDetails(),
    latched: state.overlayRecordingLatched,
    appBadge: state.overlayAppBadge,
  });
  const { phase, mode, overlay } = payload;
  const key = [
    phase,
    mode,
    overlay.transport,
    overlay.latched ? "latched" : "hold",
    overlay.includeScreenshot === false ? "no-screenshot" : "screenshot",
  ].join("|");
  if (key !== lastDiagnosticKey) {
    lastDiagnosticKey = key;
    logLatchDiagnostic("runtime_overlay_publish", {
      overlayState: phase,
      overlayMode: mode,
      overlayLatched: overlay.latched,
      overlayTransport: overlay.transport,
      includeScreenshot: overlay.includeScreenshot,
    });
  }
  bridge().setIndicatorState?.(payload);
}

export function publishQuickProcessingOverlayState(
  task: VoiceSessionTask = "transcription",
  statusText = "Processing...",
  transport: RecordingTransport | null = state.activeRecordingTransport,
  statusTooltip = "",
): void {
  bridge().setIndicatorState?.(
    buildVoiceProcessingIndicatorPayload({
      modeName: task,
      statusText,
      statusTooltip,
      transport,
      ...getPreviewDetails(),
    }),
  );
}

export function publishQuickLiveTranscriptPreviewState(
  task: VoiceSessionTask = getActiveTask(),
): void {
  if (state.isRecording) publishQuickRecordingOverlayState(task);
  else if (state.isProcessing) {
    publishQuickProcessingOverlayState(getOverlayMode(task), getQuickProcessingText(task));
  }
}

export function getCopilotOverlayOptions(): CopilotOverlayOptions {
  return state.overlayCopilotOptions;
}

export function setCopilotOverlayOptions(patch: Partial<CopilotOverlayOptions>): void {
  state.overlayCopilotOptions = { ...state.overlayCopilotOptions, ...patch };
}

export function toggleOverlayCopilotScreenshot(): void {
  const { includeScreenshot } = getCopilotOverlayOptions();
  setCopilotOverlayOptions({ includeScreenshot: !includeScreenshot });
  if (state.isRecording && getActiveTask() === "copilot") {
    publishQuickRecordingOverlayState("copilot");
  }
}

function storeAppBadge(window: ActiveWindowInfo | null, seed: ScreenshotSeed | null): void {
  const badge: OverlayAppBadge = buildCopilotAppBadge(window, seed);
  const isUnknown = badge.loading && badge.label === "Copilot";
  state.overlayAppBadge = isUnknown ? { ...badge, label: "Active app", letter: "" } : badge;
  const task = getActiveTask();
  if (state.isRecording && getOverlayMode(task) === "transcription") {
    publishQuickRecordingOverlayState(task);
  }
}

function findSource(
  window: ActiveWindowInfo | null,
  sources: readonly DesktopSource[],
): ScreenshotSeed | null {
  try {
    return selectScreenshotFromSources(window, sources);
  } catch {
    return null;
  }
}

async function readActiveWindow(): Promise<ActiveWindowInfo | null> {
  try {
    return await bridge().getActiveWindowInfo();
  } catch {
    return null;
  }
}

async function readWindowSources(): Promise<DesktopSource[]> {
  const options = { includeThumbnails: false, includeWindowMeta: true, includeWindowIcons: true };
  try {
    return (await bridge().getDesktopSources(["window"], options)) as DesktopSource[];
  } catch {
    return [];
  }
}

/** Shows which application a dictation will go to, first by name and then with its icon. */
export function startOverlayAppBadgeCapture(): void {
  const { recording } = state;
  const frontWindow = readActiveWindow();
  recording.frontWindow = frontWindow;
  const show = (window: ActiveWindowInfo | null, seed: ScreenshotSeed | null) => {
    // A newer capture may have begun, or the recording have ended.
    if (isCurrent(recording) && recording.frontWindow === frontWindow) storeAppBadge(window, seed);
  };
  show(null, null);
  void frontWindow.then((window) => show(window, null));
  void Promise.all([frontWindow, readWindowSources()]).then(([window, sources]) =>
    show(window, findSource(window, sources)),
  );
}

export function setOverlayWaveformLevel(level: number): number {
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
  setOverlayWaveformLevel(0);
  return wasRunning;
}

/** What the key listener and the controller were told about one recording only. */
export function resetQuickRecordingOverlayOptions(): void {
  bridge().clearNativeHotkeyLatchState?.("recording-ended");
  recordingLifecycle.setStopIntent("process");
  applyImproveWriting(getEffectiveImproveWritingFromRuntimeConfig());
}
