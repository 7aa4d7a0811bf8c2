import { readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { app } from "electron";

const filePath = () => path.join(app.getPath("userData"), "volume-to-restore");

/** The user's own volume, left by a controller that ended before it could bring it back. */
export function loadVolumeToRestore(): number | null {
  try {
    return Number(readFileSync(filePath(), "utf8")) || null;
  } catch {
    return null;
  }
}

export function saveVolumeToRestore(volume: number | null): void {
  try {
    if (volume === null) rmSync(filePath(), { force: true });
    else writeFileSync(filePath(), String(volume));
  } catch {
    // Only a controller that is killed would have needed it.
  }
}
