import type { BrowserWindow } from "electron";
import { normalizeOverlayConfig } from "../../shared/overlay/overlay-config.ts";
import {
  createOverlayGeometry,
  type OverlayGeometry,
  type Size,
} from "../../shared/overlay/overlay-geometry.ts";
import type { OverlayPayload } from "../../shared/overlay/overlay-payload.ts";
import {
  createHiddenOverlaySession,
  isOverlaySessionActive,
} from "../../shared/overlay/overlay-session.ts";
import { getLiveWindow } from "../surfaces/window-state.ts";
import { createOverlayPresentationController } from "./overlay-presentation.ts";
import * as policy from "./overlay-state-policy.ts";
import { getIndicatorOverlaySize } from "./overlay-window-policy.ts";
import { pointerState } from "./pointer/pointer-state.ts";
import { getToastOverlaySize } from "./toasts/overlay-toast-layout.ts";
import {
  createOverlayToastRuntimeState,
  getOverlayToastRemainingMs,
} from "./toasts/overlay-toast-runtime.ts";

/** What the files of this folder share about the one overlay, but for its place and the pointer. */
export const overlayState = {
  /** What the engine last asked to show. */
  indicator: createHiddenOverlaySession(),
  waveformLevel: 0,
  toasts: createOverlayToastRuntimeState(),
  config: normalizeOverlayConfig(),
  dictationShortcut: "",
  presentation: createOverlayPresentationController(),
};

export const getOverlayWindow = (): BrowserWindow | null => getLiveWindow("overlay");
export const getPreviewWindow = (): BrowserWindow | null => getLiveWindow("overlay-preview");

export function getOverlayGeometry(): OverlayGeometry {
  const { size, liveTranscriptPreviewWidth } = overlayState.config;
  return createOverlayGeometry(size, liveTranscriptPreviewWidth);
}

export function getCurrentOverlayTargetSize(): Size {
  const { active } = overlayState.toasts;
  return active ? getToastOverlaySize(active) : getIndicatorOverlaySize(getOverlayGeometry());
}

export function isDictationRecording(): boolean {
  const { phase, mode } = overlayState.indicator;
  return phase === "recording" && mode !== "meeting";
}

export const isOverlayIndicatorActive = (): boolean =>
  isOverlaySessionActive(overlayState.indicator);

/** A meeting's clock runs for hours: it makes room for a toast, which else would come too late. */
export function holdsToastsBack(indicator = overlayState.indicator): boolean {
  const isMeetingClock = indicator.mode === "meeting" && indicator.phase === "recording";
  return isOverlaySessionActive(indicator) && !isMeetingClock;
}

/** The idle mini bar fills the time in which there is nothing else to show. */
export function shouldShowIdleQuickLine(): boolean {
  const { config, toasts } = overlayState;
  const isWanted = config.idleQuickLineEnabled && config.idleQuickLineSnoozedUntilMs <= Date.now();
  return isWanted && !toasts.active && !isOverlayIndicatorActive();
}

/** Takes a sequence number at every call, also when the payload is only looked at. */
export function buildOverlayPayload(): OverlayPayload {
  const { presentation, toasts } = overlayState;
  return policy.buildOverlayPayload({
    generation: presentation.getGeneration("overlay"),
    sequence: presentation.nextOverlaySequence(),
    indicatorState: overlayState.indicator,
    overlayToastState: toasts.active,
    overlayToastPaused: toasts.paused,
    toastRemainingMs: getOverlayToastRemainingMs(toasts),
    idleQuickLineVisible: shouldShowIdleQuickLine(),
    idleHovered: pointerState.idleHovered,
    dictationShortcut: overlayState.dictationShortcut,
  });
}
