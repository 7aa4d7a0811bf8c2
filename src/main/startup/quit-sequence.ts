import { globalShortcut } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { AppUpdater } from "../cloud/app-updater.ts";
import type { OpenedHistory } from "../history/open-history.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import { stopLocalCleanupService } from "../models/local-cleanup-service.ts";
import { stopLocalRealtimeAsrService } from "../models/local-realtime-asr-service.ts";
import { stopNativeContextReader } from "../native/native-context-reader.ts";
import { stopNativeSystemAudio } from "../native/native-system-audio.ts";
import { stopNativeTextWriter } from "../native/native-text-writer.ts";
import type { EngineHost } from "../surfaces/engine-host.ts";
import type { AnalyticsClient } from "../telemetry/analytics-client.ts";

const ANALYTICS_TIMEOUT_MS = 500;
/** Whoever quits does not wait for an engine that hangs. */
const KEEP_TIMEOUT_MS = 3000;

/** What the start has built so far: the application may quit before it is done. */
export const running: {
  analytics?: AnalyticsClient | null;
  appUpdater?: AppUpdater;
  history?: OpenedHistory;
  engineHost?: EngineHost;
} = {};

/** While the pages still live. Answers whether Tovrin may go. */
export async function prepareToQuit(): Promise<boolean> {
  const timeout = new Promise((resolve) => setTimeout(resolve, KEEP_TIMEOUT_MS));
  await Promise.race([running.engineHost?.invoke("keepRecordings"), timeout]);
  return true;
}

/** Leaves nothing running. A step that fails must not keep the next from its work. */
export function shutDownController(): void {
  const steps: [name: string, run: () => unknown][] = [
    // Saves its queue before it first waits; what is not sent by then goes out at the next start.
    ["analytics", () => running.analytics?.shutdown({ timeoutMs: ANALYTICS_TIMEOUT_MS })],
    ["updater", () => running.appUpdater?.stop()],
    ["shortcuts", () => globalShortcut.unregisterAll()],
    ["hotkeys", () => registerHotkey.stop()],
    ["local speech", stopLocalRealtimeAsrService],
    ["context reader", stopNativeContextReader],
    ["system audio", stopNativeSystemAudio],
    ["text writer", stopNativeTextWriter],
    ["local cleanup", stopLocalCleanupService],
    ["history", () => running.history?.close()],
  ];
  for (const [name, run] of steps) {
    try {
      run();
    } catch (error) {
      console.warn(`[quit] ${name}:`, errorMessage(error));
    }
  }
}
