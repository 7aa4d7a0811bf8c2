import type { BrowserWindow, Rectangle } from "electron";
import { getLiveWindow } from "../surfaces/window-state.ts";

interface OnboardingWindowMode {
  enabled: boolean;
  restoreBounds: Rectangle | null;
  restoreMaximized: boolean;
  restoreResizable: boolean;
  restoreMaximizable: boolean;
  /** The code itself un-maximises the window, which must not be undone. */
  suppressUnmaximize: boolean;
}

interface MainWindowOnboardingModeResult {
  success: boolean;
  enabled: boolean;
  unchanged?: true;
  reason?: "main_window_unavailable";
}

export const MAIN_WINDOW_MIN_WIDTH = 760;
export const MAIN_WINDOW_MIN_HEIGHT = 560;

const createOnboardingMode = (): OnboardingWindowMode => ({
  enabled: false,
  restoreBounds: null,
  restoreMaximized: false,
  restoreResizable: true,
  restoreMaximizable: true,
  suppressUnmaximize: false,
});

let mode = createOnboardingMode();

export function resetOnboardingMode(): void {
  mode = createOnboardingMode();
}

/** The user cannot shrink the window while the walkthrough is shown. */
export function keepMainWindowMaximized(window: BrowserWindow): void {
  window.on("unmaximize", () => {
    if (!mode.enabled || mode.suppressUnmaximize) return;
    // The shell has to finish its own change first.
    setImmediate(() => {
      if (!window.isDestroyed() && mode.enabled && !window.isMaximized()) window.maximize();
    });
  });
}

export function setMainWindowOnboardingMode(enabled: unknown): MainWindowOnboardingModeResult {
  const enter = enabled === true;
  const window = getLiveWindow("main");
  if (!window) return { success: false, enabled: false, reason: "main_window_unavailable" };
  if (mode.enabled === enter) return { success: true, enabled: enter, unchanged: true };
  if (!window.isVisible()) window.show();
  if (window.isMinimized()) window.restore();
  if (enter) enterOnboardingMode(window);
  else leaveOnboardingMode(window);
  window.focus();
  return { success: true, enabled: enter };
}

function enterOnboardingMode(window: BrowserWindow): void {
  mode = {
    enabled: true,
    restoreBounds: window.getNormalBounds?.() ?? window.getBounds(),
    restoreMaximized: window.isMaximized(),
    restoreResizable: window.isResizable(),
    restoreMaximizable: window.isMaximizable?.() ?? true,
    suppressUnmaximize: false,
  };
  window.setMinimumSize(MAIN_WINDOW_MIN_WIDTH, MAIN_WINDOW_MIN_HEIGHT);
  window.setResizable(true);
  window.setMaximizable(true);
  window.maximize();
  // X11 does it in its own time, and keeps a window of fixed size as small as it is.
  if (window.isMaximized()) fixSize(window);
  else window.once("maximize", () => mode.enabled && fixSize(window));
}

function fixSize(window: BrowserWindow): void {
  window.setResizable(false);
  window.setMaximizable(false);
}

function leaveOnboardingMode(window: BrowserWindow): void {
  const { restoreBounds, restoreMaximized, restoreResizable, restoreMaximizable } = mode;
  const bounds = restoreBounds ?? window.getBounds();
  resetOnboardingMode();
  window.setResizable(restoreResizable);
  window.setMaximizable(restoreMaximizable);
  window.setMinimumSize(MAIN_WINDOW_MIN_WIDTH, MAIN_WINDOW_MIN_HEIGHT);
  if (restoreMaximized) {
    window.maximize();
    return;
  }
  if (!window.isMaximized()) {
    window.setBounds(bounds, false);
    return;
  }
  mode.suppressUnmaximize = true;
  window.once("unmaximize", () => {
    mode.suppressUnmaximize = false;
    window.setBounds(bounds, false);
  });
  window.unmaximize();
}
