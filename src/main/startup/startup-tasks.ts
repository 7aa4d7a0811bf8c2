import type { ControllerState } from "../app/controller-state.ts";
import { systemAudioDucking } from "../native/system-audio-ducking.ts";
import type { LiveSettings } from "../settings/live-settings.ts";
import { applyWindowsStartupSettings } from "../settings/windows-startup.ts";
import { ensurePanelWindowWarm } from "../windows/window-manager.ts";
import {
  createStartupBackgroundCoordinator,
  type StartupBackgroundCoordinator,
} from "./background-coordinator.ts";
import { logStartup } from "./startup-log.ts";

const DAY_MS = 86_400_000;
const RETENTION_DAYS: readonly number[] = [7, 30, 90];

/** Any other retention setting keeps everything. */
export async function pruneHistoryAfterStartup(
  { historyStore, configState }: Pick<ControllerState, "historyStore" | "configState">,
  nowMs = Date.now(),
): Promise<void> {
  const days = configState?.config.app.privacy.historyRetentionDays ?? 0;
  if (!historyStore || !RETENTION_DAYS.includes(days)) return;
  await historyStore.pruneOlderThan(new Date(nowMs - days * DAY_MS).toISOString());
}

/** What waits until the first window stands and can be used. */
export function createStartupTasks(
  state: ControllerState,
  liveSettings: LiveSettings,
): StartupBackgroundCoordinator {
  return createStartupBackgroundCoordinator({
    mountedTasks: [
      {
        name: "windows-startup-settings",
        run: () => state.configState && applyWindowsStartupSettings(state.configState.config),
      },
      { name: "auth-and-preferences", run: liveSettings.refreshStartupAuthAndPreferences },
      { name: "volume-after-kill", run: systemAudioDucking.restoreAfterKill },
    ],
    interactiveTasks: [
      {
        name: "copilot-panel",
        run: () => {
          logStartup("copilot-panel-warm-started");
          return ensurePanelWindowWarm("app-startup");
        },
      },
      { name: "history-prune", run: () => pruneHistoryAfterStartup(state) },
    ],
  });
}
