import "./startup/guarded-output.ts";
import { app, Menu } from "electron";
import { createControllerState } from "./app/controller-state.ts";
import { restoreSystemAudioBeforeQuit } from "./native/system-audio-ducking.ts";
import { moveDevelopmentFolders } from "./startup/development-folders.ts";
import { shutDownController } from "./startup/quit-sequence.ts";
import { runReadySequence } from "./startup/ready-sequence.ts";
import { logStartup } from "./startup/startup-log.ts";
import { initMainSentry } from "./telemetry/crash-reports.ts";
import {
  createMainWindow,
  getMainWindow,
  markAppQuitting,
  showMainWindow,
} from "./windows/window-manager.ts";

const state = createControllerState();
let isVolumeRestored = false;

logStartup("main-module-loaded");
moveDevelopmentFolders();
initMainSentry();
// The shell's own menu would show a bar on Linux, and its Ctrl+W would destroy the conversation in
// the copilot panel. macOS copies and pastes by it.
if (process.platform !== "darwin") Menu.setApplicationMenu(null);

// Asking to quit does not stop this module, and the shell still becomes ready: without the lock
// nothing below may be set up.
if (app.requestSingleInstanceLock()) {
  app.on("second-instance", () => {
    if (getMainWindow()) showMainWindow();
  });
  app.on("window-all-closed", () => {
    if (!state.isBootstrappingMainWindow && process.platform !== "darwin") app.quit();
  });
  app.on("activate", () => {
    const window = getMainWindow();
    if ((!window || window.isDestroyed()) && state.configState) {
      createMainWindow(state.configState.config);
    }
  });
  app.on("before-quit", markAppQuitting);
  app.on("will-quit", (event) => {
    if (!isVolumeRestored) {
      // The helper that lowered other applications' volume must live until it is back.
      event.preventDefault();
      void restoreSystemAudioBeforeQuit().finally(() => {
        isVolumeRestored = true;
        // Within this turn the shell still takes itself for quitting, and would ignore it.
        setImmediate(() => app.quit());
      });
      return;
    }
    shutDownController(state);
  });
  app.whenReady().then(() => runReadySequence(state));
} else {
  app.quit();
}
