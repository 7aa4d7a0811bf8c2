/*
 * Keeps the pill's place between runs as a small JSON file in Electron's per-user data folder.
 * Loading and saving share one path and never pass a failure on: a failed read counts as no stored
 * position, a failed write is logged.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { app } from "electron";
import { errorMessage } from "../../../shared/errors/error-message.ts";

/** The top-left corner of the pill, in screen coordinates. */
export interface OverlayPosition {
  x: number;
  y: number;
}

const positionPath = () => path.join(app.getPath("userData"), "overlay-position.json");

export function loadOverlayPosition(): OverlayPosition | null {
  try {
    const stored: Partial<OverlayPosition> | null = JSON.parse(
      readFileSync(positionPath(), "utf8"),
    );
    // A file holding the JSON value null parses without error, and destructuring null would throw.
    const { x, y } = stored ?? {};
    return typeof x === "number" && typeof y === "number" ? { x, y } : null;
  } catch (error) {
    // Nobody has moved the pill yet.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    console.warn("Failed to read overlay position from disk:", errorMessage(error));
    return null;
  }
}

export function saveOverlayPosition({ x, y }: OverlayPosition): void {
  try {
    writeFileSync(positionPath(), JSON.stringify({ x, y }));
  } catch (error) {
    console.warn("Failed to persist overlay position:", errorMessage(error));
  }
}
