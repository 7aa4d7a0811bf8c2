import type { BrowserWindow } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { getOverlayWindow, getPreviewWindow, isOverlayIndicatorActive } from "./overlay-state.ts";

/**
 * Windows puts lower levels, up to "status", right behind its task bar, and that goes behind a program on a
 * full screen. Linux knows no levels.
 */
const OVERLAY_TOP_LEVEL = "screen-saver";

export function keepOnOverlayLevel(window: BrowserWindow): void {
  // A click on the preview would else raise it above the pill's controls on a Mac.
  const relativeLevel = window === getPreviewWindow() ? 0 : 1;
  window.setAlwaysOnTop(true, OVERLAY_TOP_LEVEL, relativeLevel);
}

/** The controls in the upper part of the overlay's window overlap the preview and must stay on top. */
export function bringOverlayToFront(): void {
  const preview = getPreviewWindow();
  const isPreviewVisible = preview?.isVisible() ?? false;
  if (preview && isPreviewVisible) keepOnOverlayLevel(preview);

  const overlay = getOverlayWindow();
  if (!overlay?.isVisible()) return;
  keepOnOverlayLevel(overlay);
  if (preview && isPreviewVisible && process.platform === "win32") {
    try {
      overlay.moveAbove(preview.getMediaSourceId());
      return;
    } catch (error) {
      console.warn("Failed to place overlay above transcript preview:", errorMessage(error));
    }
  }
  overlay.moveTop();
}

export function reassertOverlayIfActive(): void {
  if (isOverlayIndicatorActive() && getOverlayWindow()?.isVisible()) bringOverlayToFront();
}
