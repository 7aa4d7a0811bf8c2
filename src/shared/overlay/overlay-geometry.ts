import { readNumber } from "../read-number.ts";

export interface Size {
  width: number;
  height: number;
}

export interface Rectangle extends Size {
  x: number;
  y: number;
}

export type OverlayPreviewWidthMode = "standard" | "wide" | "extra-wide";

const size = (width: number, height: number): Size => Object.freeze({ width, height });

/** The pill and what belongs to it at the smallest scale, in pixels. */
export const BASE_OVERLAY_GEOMETRY = Object.freeze({
  compactTranscription: size(78, 28),
  compactCopilot: size(94, 28),
  expandedTranscription: size(124, 28),
  expandedCopilot: size(178, 28),
  compactMeeting: size(94, 28),
  expandedMeeting: size(140, 28),
  livePreview: size(312, 57),
  windowWithoutPreview: size(194, 28),
  idleLine: size(36, 8),
});
const BASE_OVERLAY_METRICS = Object.freeze({
  visualScale: 1,
  inactiveScale: 0.985,
  inactiveTranslateY: 4,
  effectivePadding: 3,
  expandedPaddingX: 5,
  borderWidth: 2,
  hairlineWidth: 1,
  controlSize: 20,
  iconSize: 12,
  wandIconSize: 14,
  iconStrokeWidth: 1.7,
  wandStrokeWidth: 1.8,
  stopSquareSize: 9,
  stopSquareRadius: 2,
  appBadgeSize: 18,
  appBadgeRadius: 4,
  appLetterSize: 7,
  waveformMinWidth: 20,
  waveformHeight: 12,
  waveformRadius: 4,
  waveformPaddingX: 2,
  waveBarWidth: 2,
  statusFontSize: 9,
  statusPaddingX: 1,
  gap: 2,
  hoverTranslateY: 1,
  resizeHandleSize: 9,
  resizeHandleOffset: 1,
  resizeHandleInnerSize: 3,
  idleRailRadius: 10,
  idleLauncherRadius: 8,
  pillGlossInsetX: 14,
  pillGlossTop: 1,
  pillGlossBlur: 1,
  buttonEnterTranslateY: 2,
  previewGap: 2,
  previewPaddingY: 6,
  previewPaddingX: 10,
  previewRadius: 8,
  previewFontSize: 12,
  previewLineHeight: 15,
});

const OVERLAY_PREVIEW_BASE_WIDTHS = Object.freeze({
  standard: BASE_OVERLAY_GEOMETRY.livePreview.width,
  wide: 480,
  "extra-wide": 640,
});

export const OVERLAY_MIN_SCALE = 1;
export const OVERLAY_MAX_SCALE = 2.8;

type ScaledBaseline = Exclude<keyof typeof BASE_OVERLAY_GEOMETRY, "livePreview">;
type OverlayMetric = keyof typeof BASE_OVERLAY_METRICS;

export type OverlayGeometry = Record<ScaledBaseline | "livePreview", Size> & {
  scale: number;
  /** The configured size: the compact dictation pill at the user's scale. */
  size: Size;
  css: Record<string, string>;
};

export function normalizeOverlayPreviewWidthMode(value: unknown): OverlayPreviewWidthMode {
  return value === "wide" || value === "extra-wide" ? value : "standard";
}

function normalizeOverlayScale(scale: unknown = OVERLAY_MIN_SCALE): number {
  const number = Number(scale);
  if (!Number.isFinite(number)) return OVERLAY_MIN_SCALE;
  return Math.min(OVERLAY_MAX_SCALE, Math.max(OVERLAY_MIN_SCALE, number));
}

function scaleDimension(value: number, scale: number, least = 1): number {
  return Math.max(least, Math.round(value * scale));
}

function scaleSize(size: Readonly<Size>, scale: number): Size {
  return { width: scaleDimension(size.width, scale), height: scaleDimension(size.height, scale) };
}

export function getOverlayPreviewWidthForMode(mode: unknown, scale: unknown = 1): number {
  const baseWidth = OVERLAY_PREVIEW_BASE_WIDTHS[normalizeOverlayPreviewWidthMode(mode)];
  return scaleDimension(baseWidth, normalizeOverlayScale(scale));
}

/** A size as it may come out of a settings file or a message. */
export interface LooseSize {
  width?: unknown;
  height?: unknown;
}

export function getOverlayScaleForSize(size: LooseSize = {}): number {
  const { width, height } = BASE_OVERLAY_GEOMETRY.compactTranscription;
  return normalizeOverlayScale(
    Math.max(readNumber(size.width) / width, readNumber(size.height) / height),
  );
}

export function createOverlaySizeForScale(scale: unknown = 1): Size {
  return scaleSize(BASE_OVERLAY_GEOMETRY.compactTranscription, normalizeOverlayScale(scale));
}

export function normalizeOverlaySize(size: LooseSize = {}): Size {
  return createOverlaySizeForScale(getOverlayScaleForSize(size));
}

export function createOverlayGeometry(
  size: LooseSize = {},
  previewWidthMode: unknown = "standard",
): OverlayGeometry {
  const normalizedSize = normalizeOverlaySize(size);
  // The rounded size has a slightly different scale than the size that came in; it is the one
  // that both the controller and the page can compute again.
  const scale = getOverlayScaleForSize(normalizedSize);
  const scaled = (name: ScaledBaseline) => scaleSize(BASE_OVERLAY_GEOMETRY[name], scale);
  const sizes = {
    compactTranscription: scaled("compactTranscription"),
    compactCopilot: scaled("compactCopilot"),
    expandedTranscription: scaled("expandedTranscription"),
    expandedCopilot: scaled("expandedCopilot"),
    compactMeeting: scaled("compactMeeting"),
    expandedMeeting: scaled("expandedMeeting"),
    windowWithoutPreview: scaled("windowWithoutPreview"),
    idleLine: scaled("idleLine"),
    livePreview: {
      width: getOverlayPreviewWidthForMode(previewWidthMode, scale),
      height: scaleDimension(BASE_OVERLAY_GEOMETRY.livePreview.height, scale),
    },
  };
  return { scale, size: normalizedSize, ...sizes, css: createCssProperties(sizes, scale) };
}

function createCssProperties(
  sizes: Record<ScaledBaseline | "livePreview", Size>,
  scale: number,
): Record<string, string> {
  const metric = (name: OverlayMetric, least = 1) =>
    `${scaleDimension(BASE_OVERLAY_METRICS[name], scale, least)}px`;
  const stroke = (name: OverlayMetric) =>
    Math.max(0.75, BASE_OVERLAY_METRICS[name] * scale).toFixed(2);
  return {
    "--overlay-scale": String(scale),
    "--overlay-visual-scale": String(BASE_OVERLAY_METRICS.visualScale),
    "--overlay-inactive-scale": String(BASE_OVERLAY_METRICS.inactiveScale),
    "--overlay-inactive-translate-y": metric("inactiveTranslateY"),
    "--overlay-compact-width": `${sizes.compactTranscription.width}px`,
    "--overlay-compact-height": `${sizes.compactTranscription.height}px`,
    "--compact-transcription-width": `${sizes.compactTranscription.width}px`,
    "--compact-copilot-width": `${sizes.compactCopilot.width}px`,
    "--expanded-transcription-width": `${sizes.expandedTranscription.width}px`,
    "--expanded-copilot-width": `${sizes.expandedCopilot.width}px`,
    "--compact-meeting-width": `${sizes.compactMeeting.width}px`,
    "--expanded-meeting-width": `${sizes.expandedMeeting.width}px`,
    "--overlay-expanded-height": `${sizes.expandedTranscription.height}px`,
    "--overlay-idle-line-width": `${sizes.idleLine.width}px`,
    "--overlay-idle-pill-height": `${Math.max(3, sizes.idleLine.height)}px`,
    "--overlay-effective-radius": `${sizes.compactTranscription.height / 2}px`,
    "--overlay-expanded-radius": `${sizes.expandedTranscription.height / 2}px`,
    "--overlay-effective-padding": metric("effectivePadding"),
    "--overlay-expanded-padding-x": metric("expandedPaddingX", 2),
    "--overlay-border-width": metric("borderWidth"),
    "--overlay-hairline-width": metric("hairlineWidth"),
    "--overlay-control-size": metric("controlSize"),
    "--overlay-control-radius": `${scaleDimension(BASE_OVERLAY_METRICS.controlSize, scale) / 2}px`,
    "--overlay-icon-size": metric("iconSize"),
    "--overlay-wand-icon-size": metric("wandIconSize"),
    "--overlay-icon-stroke-width": stroke("iconStrokeWidth"),
    "--overlay-wand-stroke-width": stroke("wandStrokeWidth"),
    "--overlay-stop-square-size": metric("stopSquareSize"),
    "--overlay-stop-square-radius": metric("stopSquareRadius"),
    "--overlay-app-badge-size": metric("appBadgeSize"),
    "--overlay-app-badge-radius": metric("appBadgeRadius"),
    "--overlay-app-letter-size": metric("appLetterSize", 4),
    "--overlay-waveform-min-width": metric("waveformMinWidth"),
    "--overlay-waveform-height": metric("waveformHeight"),
    "--overlay-waveform-radius": metric("waveformRadius"),
    "--overlay-waveform-padding-x": metric("waveformPaddingX", 0),
    "--overlay-wave-bar-width": metric("waveBarWidth"),
    "--overlay-status-font-size": metric("statusFontSize", 5),
    "--overlay-status-padding-x": metric("statusPaddingX", 0),
    "--overlay-gap": metric("gap"),
    "--overlay-hover-translate-y": `-${metric("hoverTranslateY")}`,
    "--overlay-resize-handle-size": metric("resizeHandleSize", 4),
    "--overlay-resize-handle-offset": metric("resizeHandleOffset", 0),
    "--overlay-resize-handle-inner-size": metric("resizeHandleInnerSize"),
    "--overlay-idle-rail-radius": metric("idleRailRadius", 2),
    "--overlay-idle-launcher-radius": metric("idleLauncherRadius", 2),
    "--overlay-pill-gloss-inset-x": metric("pillGlossInsetX", 2),
    "--overlay-pill-gloss-top": metric("pillGlossTop", 0),
    "--overlay-pill-gloss-blur": metric("pillGlossBlur", 0),
    "--overlay-button-enter-translate-y": metric("buttonEnterTranslateY"),
    "--overlay-preview-width": `${sizes.livePreview.width}px`,
    "--overlay-preview-height": `${sizes.livePreview.height}px`,
    "--overlay-preview-gap": metric("previewGap"),
    "--overlay-preview-padding-y": metric("previewPaddingY", 2),
    "--overlay-preview-padding-x": metric("previewPaddingX", 2),
    "--overlay-preview-radius": metric("previewRadius", 2),
    "--overlay-preview-font-size": metric("previewFontSize", 8),
    "--overlay-preview-line-height": metric("previewLineHeight", 12),
  };
}

/** The lower end wins when there is no room between the two. */
export function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(value, max));
}

export const overlaps = (a: Rectangle, b: Rectangle): boolean =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;

/**
 * Above the pill and centred on it, inside the work area; below it when there is no room above. A
 * full preview grows with its text up to half the screen, never over the pill or the neighbour that
 * somebody reads; a compact one keeps its height.
 */
export function getOverlayPreviewBounds(input: {
  baseSize: Size;
  presentationMode: "compact" | "full";
  measuredContentHeight: number;
  workArea: Rectangle;
  anchorCenterX: number;
  anchorTop: number;
  anchorBottom: number;
  gap: number;
  edgePaddingX: number;
  edgePaddingY: number;
  neighbour?: Rectangle | null;
}): Rectangle {
  const { baseSize, workArea: area, anchorTop, anchorBottom, gap, edgePaddingX } = input;
  const width = Math.min(baseSize.width, area.width - 2 * edgePaddingX);
  const x = clamp(
    Math.round(input.anchorCenterX - width / 2),
    area.x + edgePaddingX,
    area.x + area.width - width - edgePaddingX,
  );
  const minY = area.y + input.edgePaddingY;
  const maxY = area.y + area.height - input.edgePaddingY;
  let [ceiling, floor] = [minY, maxY];
  const { neighbour } = input;
  if (neighbour && neighbour.x < x + width && x < neighbour.x + neighbour.width) {
    const neighbourBottom = neighbour.y + neighbour.height;
    if (neighbourBottom <= anchorTop) ceiling = Math.max(ceiling, neighbourBottom + gap);
    if (neighbour.y >= anchorBottom) floor = Math.min(floor, neighbour.y - gap);
  }
  const roomAbove = anchorTop - gap - ceiling;
  const roomBelow = floor - anchorBottom - gap;
  const isAbove = roomAbove >= baseSize.height || roomBelow < baseSize.height;
  let { height } = baseSize;
  if (input.presentationMode === "full") {
    const room = Math.min(Math.floor(area.height / 2), isAbove ? roomAbove : roomBelow);
    height = clamp(Math.ceil(input.measuredContentHeight), height, room);
  }
  const y = isAbove ? anchorTop - height - gap : anchorBottom + gap;
  return { x, y: clamp(y, minY, maxY - height), width, height };
}
