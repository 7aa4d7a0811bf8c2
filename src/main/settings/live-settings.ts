import type { AppConfig } from "../../shared/settings/app-config.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { fieldsOf, isRecord } from "../../shared/value-kinds.ts";
import type { SetConfigOptions, SettingsRedo } from "../app/handler-context.ts";
import { sendToSurface } from "../surfaces/window-state.ts";

export type LiveSettings = ReturnType<typeof createLiveSettings>;

/**
 * The part of a tree that has a place in the model. Settings keep what a later version stored, and
 * may hold it in any shape: the channel would refuse the whole, and the engine go on with its old.
 */
function knownPartOf(value: unknown, model: unknown): unknown {
  const isOfSomeDepth = typeof value === "object" && value !== null;
  if (!isRecord(model)) return isOfSomeDepth && !Array.isArray(model) ? model : value;
  const fields = fieldsOf(value);
  return Object.fromEntries(
    Object.keys(model)
      .filter((key) => Object.hasOwn(fields, key))
      .map((key) => [key, knownPartOf(fields[key], model[key])]),
  );
}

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
      const known = knownPartOf(next, DEFAULT_CONFIG) as AppConfig;
      sendToSurface("engine", "config-state-changed", known);
      if (broadcast) sendToSurface("main", "config-state-changed", known);
      follow?.(previous, next, redo);
      return next;
    },
  };
}
