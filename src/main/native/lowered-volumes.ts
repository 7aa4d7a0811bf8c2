import { readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { app } from "electron";
import { parseJsonSafe } from "../../shared/parse-json-safe.ts";

/** The user's own volume of each device that is lowered, channel by channel. */
export type LoweredVolumes = Map<string, number[]>;

const filePath = () => path.join(app.getPath("userData"), "lowered-volumes.json");

/** What is still lowered, also by a controller that ended before it could raise it. */
export function loadLoweredVolumes(): LoweredVolumes {
  try {
    const devices = Object.entries(parseJsonSafe(readFileSync(filePath(), "utf8")) ?? {});
    return new Map(devices.filter(([, volumes]) => isVolumes(volumes)));
  } catch {
    return new Map();
  }
}

const isVolumes = (value: unknown): value is number[] =>
  Array.isArray(value) && value.every(Number.isFinite) && Math.max(...value) > 0;

export function saveLoweredVolumes(lowered: LoweredVolumes): void {
  try {
    if (lowered.size === 0) rmSync(filePath(), { force: true });
    else writeFileSync(filePath(), JSON.stringify(Object.fromEntries(lowered)));
  } catch {
    // Only a controller that is killed would have needed it.
  }
}
