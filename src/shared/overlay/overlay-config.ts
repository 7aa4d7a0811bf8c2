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

export const OVERLAY_MIN_OPACITY = 0.1;
export const OVERLAY_MAX_OPACITY = 1;

function isPlainRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function normalizeOverlayIdleSnoozedUntilMs(value: unknown): number {
  const untilMs = Number(value);
  return Number.isFinite(untilMs) && untilMs > 0 ? Math.round(untilMs) : 0;
}

function normalizeOpacity(value: unknown, minOpacity: number, maxOpacity: number): number {
  const opacity = value === undefined || value === null ? Number.NaN : Number(value);
  if (!Number.isFinite(opacity)) return 1;
  return Math.min(maxOpacity, Math.max(minOpacity, opacity));
}

export function normalizeOverlayConfig(
  cfg: unknown = {},
  { minOpacity = OVERLAY_MIN_OPACITY, maxOpacity = OVERLAY_MAX_OPACITY } = {},
): OverlayConfig {
  const stored = isPlainRecord(cfg) ? cfg : {};
  const previewMode = stored.liveTranscriptPreviewMode;
  return {
    size: normalizeOverlaySize(isPlainRecord(stored.size) ? stored.size : {}),
    opacity: normalizeOpacity(stored.opacity, minOpacity, maxOpacity),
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
