/*
 * Moves the shared sections between a full config and the smaller set of preferences. Reading cuts
 * them out of a normalized config; applying lays them over one. Both ways go through
 * `normalizeConfig`, so neither relies on the shape of its input.
 */
import { fieldsOf } from "../value-kinds.ts";
import type { AppConfig, SharedPreferences } from "./app-config.ts";
import { normalizeConfig } from "./config-normalize.ts";
import { simplemerge } from "./simplemerge.ts";

export function getSharedPreferencesFromConfig(config: unknown): SharedPreferences {
  const { userContext, cleanupRules, output, routing, modes } = normalizeConfig(config);
  return {
    userContext,
    cleanupRules,
    output,
    routing: { transcription: routing.transcription },
    modes: { transcription: { transcription: modes.transcription.transcription } },
  };
}

/** `shared` may be what a service sent: only the shared sections of it are read. */
export function applySharedPreferencesToConfig(config: unknown, shared: unknown): AppConfig {
  const { userContext, cleanupRules, output, routing, modes } = fieldsOf(shared);
  const { transcription } = fieldsOf(fieldsOf(modes).transcription);
  const patch = {
    userContext: fieldsOf(userContext),
    cleanupRules: fieldsOf(cleanupRules),
    output: fieldsOf(output),
    routing: fieldsOf(routing),
    modes: { transcription: { transcription: fieldsOf(transcription) } },
  };
  // A section that is missing or no record became {} above, which leaves that section of the
  // config as it was. Values inside a section are still unchecked, hence the second normalization.
  const merged = simplemerge(normalizeConfig(config), patch);
  return normalizeConfig(merged);
}
