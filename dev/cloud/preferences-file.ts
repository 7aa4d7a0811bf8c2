import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";

/** Beside what a development build of Tovrin keeps, so that both go together. */
export const PREFERENCES_FILE = join(
  process.env.XDG_CONFIG_HOME || join(homedir(), ".config"),
  "Tovrin-Desktop-Dev/cloud-preferences.json",
);

export function readPreferences<Stored>(file: string): Map<string, Stored> {
  return new Map(existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : []);
}

export function keepPreferences(file: string, preferences: Map<string, unknown>): void {
  mkdirSync(dirname(file), { recursive: true });
  // On a full disk half a file would be left, and no later start would get past it.
  writeFileSync(`${file}.new`, JSON.stringify([...preferences]), { mode: 0o600 });
  renameSync(`${file}.new`, file);
}
