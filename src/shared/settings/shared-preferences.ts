import { isRecord } from "../ipc/value-limits.ts";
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

function recordAt(value: unknown, ...keys: string[]): Record<string, unknown> {
  let found = value;
  for (const key of keys) found = isRecord(found) ? found[key] : undefined;
  return isRecord(found) ? found : {};
}

/** `shared` may be what a service sent: only the shared sections of it are read. */
export function applySharedPreferencesToConfig(config: unknown, shared: unknown): AppConfig {
  const patch = {
    userContext: recordAt(shared, "userContext"),
    cleanupRules: recordAt(shared, "cleanupRules"),
    output: recordAt(shared, "output"),
    routing: recordAt(shared, "routing"),
    modes: {
      transcription: { transcription: recordAt(shared, "modes", "transcription", "transcription") },
    },
  };
  const merged = simplemerge(normalizeConfig(config), patch);
  return normalizeConfig(merged);
}
