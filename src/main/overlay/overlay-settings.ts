import { errorMessage } from "../../shared/errors/error-message.ts";
import type { OverlayConfig } from "../../shared/overlay/overlay-config.ts";
import { sendToSurface } from "../surfaces/window-state.ts";
import { refreshOverlayState } from "./overlay-draw.ts";
import { getOverlayWindow, getPreviewWindow, overlayState } from "./overlay-state.ts";
import { clearPreviewTemporaryMode } from "./preview/overlay-preview.ts";

/** A longer wait would overflow the timer and end at once. */
const MAX_TIMER_MS = 2_147_483_647;

let snoozeTimer: NodeJS.Timeout | null = null;

export function clearOverlayIdleSnoozeTimer(): void {
  if (snoozeTimer) clearTimeout(snoozeTimer);
  snoozeTimer = null;
}

function syncOverlayIdleSnoozeTimer(): void {
  clearOverlayIdleSnoozeTimer();
  const remainingMs = overlayState.config.idleQuickLineSnoozedUntilMs - Date.now();
  if (remainingMs <= 0) return;
  snoozeTimer = setTimeout(
    () => {
      // Timers can be early against the wall clock, which may also have been set: look again.
      syncOverlayIdleSnoozeTimer();
      refreshOverlayState();
    },
    Math.min(remainingMs, MAX_TIMER_MS),
  ).unref();
}

export function applyOverlayCaptureProtection(): void {
  if (process.platform !== "win32" && process.platform !== "darwin") return;
  for (const window of [getOverlayWindow(), getPreviewWindow()]) {
    try {
      window?.setContentProtection(overlayState.config.excludeFromCapture);
    } catch (error) {
      console.warn("Failed to apply overlay capture protection:", errorMessage(error));
    }
  }
}

export function applyOverlayConfig(config: OverlayConfig, dictationShortcut: string): void {
  const previousPreviewMode = overlayState.config.liveTranscriptPreviewMode;
  overlayState.config = config;
  if (overlayState.config.liveTranscriptPreviewMode !== previousPreviewMode) {
    clearPreviewTemporaryMode();
  }
  overlayState.dictationShortcut = dictationShortcut;
  syncOverlayIdleSnoozeTimer();
  if (!getOverlayWindow()) return;
  applyOverlayCaptureProtection();
  sendToSurface("overlay", "overlay-style", overlayState.config);
  refreshOverlayState();
}

export function getOverlayConfig(): OverlayConfig {
  return { ...overlayState.config, size: { ...overlayState.config.size } };
}
