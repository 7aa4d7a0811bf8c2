import { createNotice } from "../../shared/notice.ts";
import {
  type IndicatorState,
  isOverlaySessionActive,
  normalizeOverlaySession,
  type OverlaySession,
} from "../../shared/overlay/overlay-session.ts";
import { sendToSurface } from "../surfaces/window-state.ts";
import { refreshOverlayState } from "./overlay-draw.ts";
import { holdsToastsBack, isOverlayIndicatorActive, overlayState } from "./overlay-state.ts";
import { buildIndicatorStatusTextUpdate } from "./overlay-state-policy.ts";
import { endDisplayLease } from "./placement/placement-state.ts";
import { followPreviewRecording } from "./preview/overlay-preview.ts";
import { makeRoomForPill, showOverlayToast } from "./toasts/overlay-toasts.ts";

/** Every state that the engine asks for. */
export const indicatorChanged = createNotice<OverlaySession>("Indicator changed");

let rescueWords = (): boolean => false;

/** `rescue` puts what was said so far into the history, and answers whether there was anything. */
export function rescueInterruptedWordsWith(rescue: () => boolean): void {
  rescueWords = rescue;
}

/** Takes what the engine, or the controller in its place, wants the overlay to show. */
export function applyIndicatorState(state: IndicatorState): void {
  const next = normalizeOverlaySession(state);
  const indicatorActive = isOverlaySessionActive(next);
  followPreviewRecording(overlayState.indicator.phase, next.phase);
  // A toast of the last session may still keep that session's display.
  if (indicatorActive && !isOverlayIndicatorActive()) endDisplayLease();

  makeRoomForPill(holdsToastsBack(next));
  overlayState.indicator = next;
  indicatorChanged.emit(next);

  if (next.phase !== "recording" && overlayState.waveformLevel !== 0) applyOverlayWaveformLevel(0);
  refreshOverlayState();
}

/** False unless something is being processed. */
export function updateIndicatorStatusText(statusText: string): boolean {
  const next = buildIndicatorStatusTextUpdate(overlayState.indicator, statusText);
  if (next) applyIndicatorState(next);
  return next !== null;
}

export function applyOverlayWaveformLevel(level: number): void {
  overlayState.waveformLevel = overlayState.indicator.phase === "recording" ? level : 0;
  sendToSurface("overlay", "overlay-waveform-level", { level: overlayState.waveformLevel });
}

/** The engine has gone in the middle of a recording: say so. Answers whether it did. */
export function handleEngineVoiceInterruption(): boolean {
  if (!isOverlayIndicatorActive()) return false;
  const label = overlayState.indicator.mode === "copilot" ? "Copilot" : "Recording";
  const isInHistory = rescueWords();
  const advice = isInHistory ? "What you said until then is in the history." : "Please try again.";
  applyIndicatorState({ phase: "idle", mode: "none", text: "", overlay: null });
  showOverlayToast({
    title: "Recording interrupted",
    message: `${label} stopped because the app needed to recover. ${advice}`,
    variant: "warning",
    durationMs: 5000,
    comesBackUntilRead: isInHistory,
  });
  return true;
}
