import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { getSharedPreferencesFromConfig } from "../../src/shared/settings/shared-preferences.ts";
import { DEFAULT_CLOUD_SHARED_PREFERENCES, type StoredPreferences } from "./stored-preferences.ts";

/** Beside what a development build of Tovrin keeps, so that both go together. */
export const PREFERENCES_FILE = join(
  process.env.XDG_CONFIG_HOME || join(homedir(), ".config"),
  "Tovrin-Desktop-Dev/cloud-preferences.json",
);

export function readPreferences(file: string): Map<string, StoredPreferences> {
  if (!file) return new Map();
  if (existsSync(file)) return new Map(JSON.parse(readFileSync(file, "utf8")));
  return readFromTovrin(join(dirname(file), "config.json"));
}

/**
 * Until there was this file, the service knew nobody's words after a restart. Only Tovrin has them, and
 * would take over from the service that there are none.
 */
function readFromTovrin(settingsFile: string): Map<string, StoredPreferences> {
  try {
    const config = JSON.parse(readFileSync(settingsFile, "utf8"));
    if (!config.preferencesOwner) return new Map();
    const { modes, ...shared } = getSharedPreferencesFromConfig(config);
    const preferences = {
      ...shared,
      modes: { ...DEFAULT_CLOUD_SHARED_PREFERENCES.modes, ...modes },
    };
    const updatedAt = new Date().toISOString();
    return new Map([[config.preferencesOwner, { version: 1, updatedAt, preferences }]]);
  } catch {
    // There are none yet, or Tovrin itself tells what is wrong with them.
    return new Map();
  }
}

export function keepPreferences(file: string, preferences: Map<string, StoredPreferences>): void {
  mkdirSync(dirname(file), { recursive: true });
  // On a full disk half a file would be left, and no later start would get past it.
  writeFileSync(`${file}.new`, JSON.stringify([...preferences]), { mode: 0o600 });
  renameSync(`${file}.new`, file);
}
