import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { app } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { normalizeConfig } from "../../shared/settings/config-normalize.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { isRecord } from "../../shared/value-kinds.ts";
import { describeJsonError } from "./json-error.ts";

export type LoadedConfig = { config: AppConfig; configPath: string; loadedFromDisk: boolean };

function getConfigPath(): string {
  return path.join(app.getPath("userData"), "config.json");
}

function parseConfigFileContents(text: string): Record<string, unknown> {
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch (error) {
    throw new Error(`Invalid JSON in config.json: ${describeJsonError(error)}`);
  }
  if (!isRecord(parsed)) {
    throw new Error("Invalid config root in config.json: expected an object.");
  }
  return parsed;
}

/** Null only when there is none: a file that can't be reached must not be replaced by defaults. */
function readConfigFile(configPath: string): string | null {
  try {
    return readFileSync(configPath, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw new Error(`Failed to read config.json: ${errorMessage(error)}`);
  }
}

export function loadConfig(): LoadedConfig {
  const configPath = getConfigPath();
  const text = readConfigFile(configPath);
  if (text === null) {
    return { config: normalizeConfig(DEFAULT_CONFIG), configPath, loadedFromDisk: false };
  }
  const stored = parseConfigFileContents(text);
  const config = normalizeConfig(simplemerge(DEFAULT_CONFIG as unknown, stored));
  return { config, configPath, loadedFromDisk: true };
}

/**
 * The application never starts again with half a file, so the text goes into a second file first,
 * is flushed to the disk, and replaces the old one in a single step.
 */
export function saveConfig(config: unknown): AppConfig {
  const saved = normalizeConfig(config);
  const configPath = getConfigPath();
  const temporaryPath = `${configPath}.tmp`;
  try {
    writeFileSync(temporaryPath, `${JSON.stringify(saved, null, 2)}\n`, { flush: true });
    renameSync(temporaryPath, configPath);
  } catch (error) {
    rmSync(temporaryPath, { force: true });
    throw error;
  }
  return saved;
}
