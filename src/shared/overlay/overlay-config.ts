import { readNumber } from "../read-number.ts";
import { fieldsOf } from "../value-kinds.ts";
import {
  normalizeOverlayPreviewWidthMode,
  normalizeOverlaySize,
  type OverlayPreviewWidthMode,
  type Size,
} from "./overlay-geometry.ts";

export type LiveTranscriptPreviewMode = "off" | "compact" | "full";
export type OverlayPositionMode = "fixed" | "cursor-display";

/** The "app.overlay" settings in the form that the controller works with. */
export interface OverlayConfig {
  /** The compact dictation pill at the user's scale; every other size follows from it. */
  size: Size;
  opacity: number;
  excludeFromCapture: boolean;
  idleQuickLineEnabled: boolean;
  /** Milliseconds since the epoch; 0 when the mini bar is not snoozed. */
  idleQuickLineSnoozedUntilMs: number;
  liveTranscriptPreviewMode: LiveTranscriptPreviewMode;
  liveTranscriptPreviewWidth: OverlayPreviewWidthMode;
  positionMode: OverlayPositionMode;
}

const MIN_OPACITY = 0.1;

function normalizeOverlayIdleSnoozedUntilMs(value: unknown): number {
  const untilMs = readNumber(value);
  return Number.isFinite(untilMs) && untilMs > 0 ? Math.round(untilMs) : 0;
}

function normalizeOpacity(value: unknown): number {
  const opacity = readNumber(value);
  return Number.isFinite(opacity) ? Math.min(1, Math.max(MIN_OPACITY, opacity)) : 1;
}

export function normalizeOverlayConfig(config: unknown = {}): OverlayConfig {
  const stored = fieldsOf(config);
  const previewMode = stored.liveTranscriptPreviewMode;
  return {
    size: normalizeOverlaySize(fieldsOf(stored.size)),
    opacity: normalizeOpacity(stored.opacity),
    excludeFromCapture: stored.excludeFromCapture === true,
    idleQuickLineEnabled: stored.idleQuickLineEnabled !== false,
    idleQuickLineSnoozedUntilMs: normalizeOverlayIdleSnoozedUntilMs(
      stored.idleQuickLineSnoozedUntilMs,
    ),
    liveTranscriptPreviewMode:
      previewMode === "off" || previewMode === "full" ? previewMode : "compact",
    liveTranscriptPreviewWidth: normalizeOverlayPreviewWidthMode(stored.liveTranscriptPreviewWidth),
    positionMode: stored.positionMode === "cursor-display" ? "cursor-display" : "fixed",
  };
}
