import { BrowserWindow } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { Rectangle } from "../../shared/overlay/overlay-geometry.ts";
import type { OverlayToastResult } from "../../shared/overlay/overlay-toast.ts";
import { ISOLATED_WEB_PREFERENCES } from "../surfaces/surface-window.ts";
import { isLiveWindow } from "../surfaces/window-state.ts";
import { getDisplayUnderCursor } from "./overlay-display-lease.ts";
import { findOverlayBounds, readSavedOverlayPosition } from "./overlay-placement.ts";
import {
  getOverlayGeometry,
  getOverlayWindow,
  isOverlayIndicatorActive,
  overlayState,
} from "./overlay-state.ts";
import { showOverlayToast } from "./overlay-toasts.ts";
import { FLOATING_CARD_OPTIONS, showOnEveryWorkspace } from "./overlay-window.ts";
import { keepOnOverlayLevel } from "./overlay-window-level.ts";
import { getIndicatorOverlaySize } from "./overlay-window-policy.ts";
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

// Before the overlay's page has painted for the first time, the toast needs a window of its own.
let toastWindow: BrowserWindow | null = null;
let hideTimer: NodeJS.Timeout | null = null;
let pageState: "absent" | "loading" | "loaded" = "absent";
let requested = false;

function getStartupHotkeyToastBounds(): Rectangle {
  const geometry = getOverlayGeometry();
  return findOverlayBounds({
    size: getIndicatorOverlaySize(geometry),
    pill: geometry.windowWithoutPreview,
    cursorDisplay: getDisplayUnderCursor,
  });
}

function ensureStartupHotkeyToastWindow(): BrowserWindow | null {
  if (isLiveWindow(toastWindow)) return toastWindow;
  pageState = "absent";
  try {
    const window = new BrowserWindow({
      ...FLOATING_CARD_OPTIONS,
      ...getStartupHotkeyToastBounds(),
      focusable: false,
      webPreferences: { ...ISOLATED_WEB_PREFERENCES, backgroundThrottling: false },
    });
    window.setIgnoreMouseEvents(true);
    showOnEveryWorkspace(window);
    window.on("closed", () => {
      hideStartupHotkeyLoadingToast();
      toastWindow = null;
      pageState = "absent";
    });
    toastWindow = window;
    return window;
  } catch {
    return null;
  }
}

function showStartupHotkeyToastWindow(): void {
  if (!requested || pageState !== "loaded" || !isLiveWindow(toastWindow)) return;
  toastWindow.setBounds(getStartupHotkeyToastBounds(), false);
  toastWindow.showInactive();
  keepOnOverlayLevel(toastWindow);
  toastWindow.moveTop();
  if (hideTimer) clearTimeout(hideTimer);
  hideTimer = setTimeout(hideStartupHotkeyLoadingToast, LOADING_TOAST.durationMs).unref();
}

async function loadToastPage(window: BrowserWindow): Promise<void> {
  pageState = "loading";
  const html = buildStartupHotkeyToastHtml({ ...LOADING_TOAST, geometry: getOverlayGeometry() });
  try {
    await window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`);
    if (window !== toastWindow) return;
    pageState = "loaded";
    showStartupHotkeyToastWindow();
  } catch (error) {
    if (window !== toastWindow) return;
    pageState = "absent";
    requested = false;
    console.warn("Failed to show startup hotkey loading toast:", errorMessage(error));
  }
}

/** For a hotkey that was pressed before the application could record. */
export function showStartupHotkeyLoadingToast(): OverlayToastResult {
  const { lastPaintedSequence } = overlayState.presentation.snapshot("overlay");
  if (lastPaintedSequence > 0 && getOverlayWindow()) {
    hideStartupHotkeyLoadingToast();
    return showOverlayToast(LOADING_TOAST);
  }
  readSavedOverlayPosition();
  requested = true;
  const window = ensureStartupHotkeyToastWindow();
  if (!window) {
    return { success: false, skipped: true, reason: "startup_hotkey_toast_unavailable" };
  }
  if (pageState === "absent") void loadToastPage(window);
  else showStartupHotkeyToastWindow();
  return { success: true, reused: true, channel: "startup-hotkey-loading-toast" };
}

function hideStartupHotkeyLoadingToast(): void {
  requested = false;
  if (hideTimer) clearTimeout(hideTimer);
  hideTimer = null;
  if (isLiveWindow(toastWindow)) toastWindow.hide();
}

/** For the same user, once the hotkey works. */
export function showStartupHotkeyReadyToast(): OverlayToastResult {
  hideStartupHotkeyLoadingToast();
  if (isOverlayIndicatorActive()) {
    return { success: false, skipped: true, reason: "recording_active" };
  }
  return showOverlayToast(READY_TOAST);
}
