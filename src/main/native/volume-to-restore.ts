import { readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { app } from "electron";

const filePath = () => path.join(app.getPath("userData"), "volume-to-restore");

/** The user's own volume, left by a controller that ended before it could bring it back. */
export function loadVolumeToRestore(): number[] | null {
  try {
    const volumes = readFileSync(filePath(), "utf8").split(" ").map(Number);
    return volumes.every(Number.isFinite) && Math.max(...volumes) > 0 ? volumes : null;
  } catch {
    return null;
  }
}

export function saveVolumeToRestore(volumes: number[] | null): void {
  try {
    if (volumes === null) rmSync(filePath(), { force: true });
    else writeFileSync(filePath(), volumes.join(" "));
  } catch {
    // Only a controller that is killed would have needed it.
  }
}
