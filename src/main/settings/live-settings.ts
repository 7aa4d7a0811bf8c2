import type { AppConfig } from "../../shared/settings/app-config.ts";
import { sendToSurface } from "../surfaces/window-state.ts";

export type LiveSettings = ReturnType<typeof createLiveSettings>;

/** The settings that count now: one tree, which is never edited, only replaced. */
export function createLiveSettings(loaded: AppConfig) {
  let config = loaded;
  let revision = 0;

  return {
    getConfig: () => config,
    /** Counts the replacements, so that a slow pull can tell that it comes too late. */
    getRevision: () => revision,
    /** The main window knows what it saved itself; `broadcast` tells it of changes made elsewhere. */
    setActiveConfig(next: AppConfig, { broadcast = false } = {}): AppConfig {
      config = next;
      revision += 1;
      sendToSurface("engine", "config-state-changed", next);
      if (broadcast) sendToSurface("main", "config-state-changed", next);
      return next;
    },
  };
}
