import type { AppConfig } from "../../shared/settings/app-config.ts";
import type { SetConfigOptions, SettingsRedo } from "../app/handler-context.ts";
import { sendToSurface } from "../surfaces/window-state.ts";

export type LiveSettings = ReturnType<typeof createLiveSettings>;

/**
 * The settings that count now: one tree, which is never edited, only replaced. `follow` redoes what
 * the controller has made of them.
 */
export function createLiveSettings(
  loaded: AppConfig,
  follow?: (previous: AppConfig, next: AppConfig, redo?: SettingsRedo) => void,
) {
  let config = loaded;
  let revision = 0;

  return {
    getConfig: () => config,
    /** Counts the replacements, so that a slow pull can tell that it comes too late. */
    getRevision: () => revision,
    setActiveConfig(
      next: AppConfig,
      { broadcast = false, redo }: SetConfigOptions = {},
    ): AppConfig {
      const previous = config;
      config = next;
      revision += 1;
      sendToSurface("engine", "config-state-changed", next);
      if (broadcast) sendToSurface("main", "config-state-changed", next);
      follow?.(previous, next, redo);
      return next;
    },
  };
}
