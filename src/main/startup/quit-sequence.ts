import { globalShortcut } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { ControllerState } from "../app/controller-state.ts";
import { registerHotkey } from "../native/hotkeys.ts";
import { stopNativeContextReader } from "../native/native-context-reader.ts";
import { stopNativeSystemAudio } from "../native/native-system-audio.ts";
import { stopNativeTextWriter } from "../native/native-text-writer.ts";

const ANALYTICS_TIMEOUT_MS = 500;

/** Leaves nothing running. A step that fails must not keep the next from its work. */
export function shutDownController(state: ControllerState): void {
  const steps: [name: string, run: () => unknown][] = [
    // Saves its queue before it first waits; what is not sent by then goes out at the next start.
    ["analytics", () => state.analytics?.shutdown({ timeoutMs: ANALYTICS_TIMEOUT_MS })],
    ["updater", () => state.appUpdater?.stop()],
    ["shortcuts", () => globalShortcut.unregisterAll()],
    ["hotkeys", () => registerHotkey.stop()],
    ["context reader", stopNativeContextReader],
    ["system audio", stopNativeSystemAudio],
    ["text writer", stopNativeTextWriter],
    ["history", () => state.historyStore?.close()],
  ];
  for (const [name, run] of steps) {
    try {
      run();
    } catch (error) {
      console.warn(`[quit] ${name}:`, errorMessage(error));
    }
  }
}
