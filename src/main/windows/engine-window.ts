import { BrowserWindow } from "electron";
import { handleEngineVoiceInterruption } from "../overlay/overlay-indicator.ts";
import { answerPagePermissions } from "../surfaces/page-permissions.ts";
import { onPageLost } from "../surfaces/page-presence.ts";
import { bringBackLostPage, getRendererSupervisor } from "../surfaces/surface-recovery.ts";
import {
  adoptSurfaceWindow,
  RENDERER_WEB_PREFERENCES,
  relayPageConsole,
  startLoadingSurfacePage,
} from "../surfaces/surface-window.ts";
import { getLiveWindow, sendToSurface, windowState } from "../surfaces/window-state.ts";
import { endEngineWhenItHangs } from "./hung-engine.ts";

onPageLost("engine", () => {
  if (!windowState.appQuitting) handleEngineVoiceInterruption();
});

function recoverFromEngineFailures(window: BrowserWindow): void {
  window.webContents.on("render-process-gone", (_event, details) => {
    const reason = details?.reason || "unknown";
    console.error("[engine] process gone:", reason);
    if (!windowState.appQuitting && reason !== "clean-exit") {
      void bringBackLostPage(window, "engine", `render-process-gone:${reason}`);
    }
  });
  window.webContents.on("unresponsive", () => {
    console.error("[engine] engine window became unresponsive");
    if (handleEngineVoiceInterruption()) {
      // Should the page come to itself again, it must not go on listening behind the user's back.
      const cancel = { reason: "engine-unresponsive", triggeredAtMs: Date.now() };
      sendToSurface("engine", "quick-recording-cancel", cancel);
    }
    void getRendererSupervisor("engine").recover("engine-unresponsive");
  });
}

/** The hidden window whose page holds the microphone and every voice request. */
export function createEngineWindow(): BrowserWindow {
  const existing = getLiveWindow("engine");
  if (existing) return existing;

  const window = new BrowserWindow({
    width: 320,
    height: 240,
    show: false,
    skipTaskbar: true,
    focusable: false,
    webPreferences: {
      ...RENDERER_WEB_PREFERENCES,
      backgroundThrottling: false,
      // Nobody can click into this page, and its cue sounds must still play.
      autoplayPolicy: "no-user-gesture-required",
    },
  });
  adoptSurfaceWindow(window, "engine");
  answerPagePermissions(window.webContents.session);
  relayPageConsole(window, "engine");
  recoverFromEngineFailures(window);
  void endEngineWhenItHangs(window);
  window.on("closed", () => {
    if (!windowState.appQuitting) createEngineWindow();
  });
  startLoadingSurfacePage(window, "engine");
  return window;
}
