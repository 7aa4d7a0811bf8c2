import type { BrowserWindow } from "electron";
import type { IpcRegistry } from "../ipc/registry.ts";
import {
  type EngineLifecycleHandlers,
  getLiveWindow,
  type SurfaceWindowMap,
  windowState,
} from "../surfaces/window-state.ts";

// Everything that the rest of the controller may ask of its windows. Each subject has its own file;
// this one only gathers them.

export const getRendererWindows = (): SurfaceWindowMap => windowState.windows;
export const getMainWindow = (): BrowserWindow | null => windowState.windows.main;
export const getEngineWindow = (): BrowserWindow | null => getLiveWindow("engine");

export function setIpcRegistry(registry?: IpcRegistry | null): void {
  windowState.registry = registry ?? null;
}

export function setEngineLifecycleHandlers(handlers: EngineLifecycleHandlers = {}): void {
  windowState.engineLifecycle = handlers;
}

export {
  closePanelWindow,
  ensurePanelWindowWarm,
  focusPanelWindow,
  hidePanelWindow,
  markPanelSessionApplied,
  sendRecordingDoneToActivePanel,
  sendToPanelSession,
  sendToPanelWindow,
  setPanelReady,
  showPanelWithData,
  updatePanelSessionContext,
} from "../copilot-panel/panel-sessions.ts";
export { getPanelWindow } from "../copilot-panel/panel-window.ts";
export { refreshOverlayState } from "../overlay/overlay-emit.ts";
export { setOverlayImproveEnabled } from "../overlay/overlay-improve-toggle.ts";
export {
  applyIndicatorState,
  updateIndicatorStatusText,
} from "../overlay/overlay-indicator.ts";
export { markOverlayStatePainted } from "../overlay/overlay-paint-gates.ts";
export { reportOverlayInteractionRegion } from "../overlay/overlay-pass-through.ts";
export {
  positionOverlayWindow,
  reassertOverlayAfterWake,
} from "../overlay/overlay-placement.ts";
export { markOverlayPreviewStatePainted } from "../overlay/overlay-preview.ts";
export { applyOverlayConfig, getOverlayConfig } from "../overlay/overlay-settings.ts";
export { isOverlayIndicatorActive } from "../overlay/overlay-state.ts";
export { showOverlayToast } from "../overlay/overlay-toasts.ts";
export { createOverlayWindow } from "../overlay/overlay-window.ts";
export { reassertOverlayIfActive } from "../overlay/overlay-window-level.ts";
export {
  resetBacktickToggleState,
  resetQuickRecordingCancelState,
  syncBacktickToggleHotkey,
  syncQuickRecordingCancelHotkey,
} from "../overlay/recording-shortcuts.ts";
export {
  showStartupHotkeyLoadingToast,
  showStartupHotkeyReadyToast,
} from "../overlay/startup-hotkey-toast.ts";
export { recoverRendererWindowsAfterWake } from "../surfaces/surface-recovery.ts";
export type { EngineLifecycleHandlers, SurfaceWindowMap } from "../surfaces/window-state.ts";
export { createEngineWindow } from "./engine-window.ts";
export {
  createMainWindow,
  markAppQuitting,
  navigateMainWindowToSettings,
  showMainWindow,
} from "./main-window.ts";
export { setMainWindowOnboardingMode } from "./main-window-onboarding.ts";
export { createTray } from "./tray.ts";
