import { BrowserWindow } from "electron";
import { errorMessage } from "../../../shared/errors/error-message.ts";
import type { Rectangle } from "../../../shared/overlay/overlay-geometry.ts";
import type { OverlayToastResult } from "../../../shared/overlay/overlay-toast.ts";
import { ISOLATED_WEB_PREFERENCES } from "../../surfaces/surface-window.ts";
import { isLiveWindow } from "../../surfaces/window-state.ts";
import {
  FLOATING_CARD_OPTIONS,
  placeCard,
  setClickThrough,
  showOnEveryWorkspace,
} from "../card-window.ts";
import {
  getOverlayGeometry,
  getOverlayWindow,
  isOverlayIndicatorActive,
  overlayState,
} from "../overlay-state.ts";
import { keepOnOverlayLevel } from "../overlay-window-level.ts";
import { getIndicatorOverlaySize } from "../overlay-window-policy.ts";
import { getDisplayUnderCursor } from "../placement/overlay-display-lease.ts";
import { findOverlayBounds, readSavedOverlayPosition } from "../placement/overlay-placement.ts";
import { showOverlayToast } from "./overlay-toasts.ts";
import { buildStartupHotkeyToastHtml } from "./startup-hotkey-toast-html.ts";

const LOADING_TOAST = {
  title: "Tovrin is still loading",
  message: "Try again in a moment.",
  variant: "info",
  durationMs: 2500,
};
const READY_TOAST = {
  title: "Tovrin is ready",
  message: "Press your hotkey to start recording.",
  variant: "success",
  durationMs: 2000,
};

// Before the overlay's page has painted for the first time, the toast needs a window of its own. It
// is closed and not hidden: its page would take memory until the application quits.
let toastWindow: BrowserWindow | null = null;
let isPageLoaded = false;
let closeTimer: NodeJS.Timeout | null = null;

function getStartupHotkeyToastBounds(): Rectangle {
  const geometry = getOverlayGeometry();
  return findOverlayBounds({
    size: getIndicatorOverlaySize(geometry),
    pill: geometry.windowWithoutPreview,
    cursorDisplay: getDisplayUnderCursor,
  });
}

function closeToastWindow(): void {
  if (closeTimer) clearTimeout(closeTimer);
  closeTimer = null;
  const window = toastWindow;
  toastWindow = null;
  isPageLoaded = false;
  if (isLiveWindow(window)) window.destroy();
}

/** Each further press keeps it for its whole time again. */
function showToastWindow(window: BrowserWindow): void {
  if (!isPageLoaded) return;
  placeCard(window, getStartupHotkeyToastBounds());
  window.showInactive();
  keepOnOverlayLevel(window);
  window.moveTop();
  if (closeTimer) clearTimeout(closeTimer);
  closeTimer = setTimeout(closeToastWindow, LOADING_TOAST.durationMs).unref();
}

async function loadToastPage(window: BrowserWindow): Promise<void> {
  const html = buildStartupHotkeyToastHtml({ ...LOADING_TOAST, geometry: getOverlayGeometry() });
  try {
    await window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`);
    if (window !== toastWindow) return;
    isPageLoaded = true;
    showToastWindow(window);
  } catch (error) {
    if (window !== toastWindow) return;
    closeToastWindow();
    console.warn("Failed to show startup hotkey loading toast:", errorMessage(error));
  }
}

function openToastWindow(): boolean {
  try {
    const window = new BrowserWindow({
      ...FLOATING_CARD_OPTIONS,
      ...getStartupHotkeyToastBounds(),
      webPreferences: { ...ISOLATED_WEB_PREFERENCES, backgroundThrottling: false },
    });
    toastWindow = window;
    setClickThrough(window, true);
    showOnEveryWorkspace(window);
    window.on("closed", () => {
      if (window === toastWindow) closeToastWindow();
    });
    void loadToastPage(window);
    return true;
  } catch {
    closeToastWindow();
    return false;
  }
}

/** For a hotkey that was pressed before the application could record. */
export function showStartupHotkeyLoadingToast(): OverlayToastResult {
  const { lastPaintedSequence } = overlayState.presentation.snapshot("overlay");
  if (lastPaintedSequence > 0 && getOverlayWindow()) {
    closeToastWindow();
    return showOverlayToast(LOADING_TOAST);
  }
  readSavedOverlayPosition();
  if (toastWindow) showToastWindow(toastWindow);
  else if (!openToastWindow()) {
    return { success: false, skipped: true, reason: "startup_hotkey_toast_unavailable" };
  }
  return { success: true, reused: true, channel: "startup-hotkey-loading-toast" };
}

/** For the same user, once the hotkey works. */
export function showStartupHotkeyReadyToast(): OverlayToastResult {
  closeToastWindow();
  if (isOverlayIndicatorActive()) {
    return { success: false, skipped: true, reason: "recording_active" };
  }
  return showOverlayToast(READY_TOAST);
}
