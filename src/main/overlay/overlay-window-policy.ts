import {
  clamp,
  type OverlayGeometry,
  type Rectangle,
  type Size,
} from "../../shared/overlay/overlay-geometry.ts";
import type { OverlayInteractionRegion } from "../../shared/overlay/overlay-payload.ts";

type Point = { x: number; y: number };

/** What a clamped pill keeps free at the edges of the work area. */
export const OVERLAY_EDGE_PAD_X = 4;
export const OVERLAY_EDGE_PAD_Y = 1;

/** Room above the pill for the recording mode switcher. */
const MIN_HEADROOM = 12;
const HEADROOM = 19;

/** One size for all states, so that the pill never jumps when the state changes. */
export function getIndicatorOverlaySize({ windowWithoutPreview, scale }: OverlayGeometry): Size {
  const { width, height } = windowWithoutPreview;
  return { width, height: height + Math.max(MIN_HEADROOM, Math.round(HEADROOM * scale)) };
}

export function getBoundsFromBottomCenter(
  anchorCenterX: number,
  anchorBottom: number,
  { width, height }: Size,
): Rectangle {
  const x = Math.round(anchorCenterX - width / 2);
  return { x, y: Math.round(anchorBottom - height), width, height };
}

export const isSameRectangle = (a: Rectangle, b: Rectangle | null): boolean =>
  a.x === b?.x && a.y === b.y && a.width === b.width && a.height === b.height;

/** The left and top edges belong to the rectangle, the right and bottom ones do not. */
export function isPointInsideRect(point: Point, { x, y, width, height }: Rectangle): boolean {
  return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;
}

/** The region clipped to the window; null when nothing of it is left. */
export function normalizeOverlayInteractionRegion(
  region: OverlayInteractionRegion,
  window: Size,
): Required<OverlayInteractionRegion> | null {
  const left = Math.round(region.x);
  const top = Math.round(region.y);
  const x = clamp(left, 0, window.width);
  const y = clamp(top, 0, window.height);
  const width = Math.min(window.width, left + Math.round(region.width)) - x;
  const height = Math.min(window.height, top + Math.round(region.height)) - y;
  if (width <= 0 || height <= 0) return null;
  return { x, y, width, height, capturing: region.capturing === true };
}

interface IdleHoverInput {
  windowBounds: Rectangle;
  geometry: OverlayGeometry;
  hovered: boolean;
}

/** Around the thin line at first, around the whole pill once it has opened. */
export function getIdleOverlayHoverBounds({
  windowBounds,
  geometry,
  hovered,
}: IdleHoverInput): Rectangle {
  const { scale } = geometry;
  const pill = hovered ? geometry.compactTranscription : geometry.idleLine;
  const width = Math.max(pill.width + Math.round(16 * scale), Math.round(48 * scale));
  const height = Math.max(pill.height + Math.round(12 * scale), Math.round(16 * scale));
  return getBoundsFromBottomCenter(
    windowBounds.x + windowBounds.width / 2,
    windowBounds.y + windowBounds.height,
    { width: Math.min(windowBounds.width, width), height: Math.min(windowBounds.height, height) },
  );
}

/** Where the pill's top-left corner comes to stand after a drag or a resize. */
export function clampOverlayAnchorToWorkArea(
  pill: Size,
  bounds: Rectangle,
  workArea: Rectangle,
): Point {
  const left = bounds.x + Math.round((bounds.width - pill.width) / 2);
  const headroom = bounds.height - pill.height;
  const minY = workArea.y + headroom + OVERLAY_EDGE_PAD_Y;
  const maxX = workArea.x + workArea.width - pill.width - OVERLAY_EDGE_PAD_X;
  const maxY = workArea.y + workArea.height - pill.height - OVERLAY_EDGE_PAD_Y;
  return {
    x: Math.round(clamp(left, workArea.x + OVERLAY_EDGE_PAD_X, maxX)),
    y: Math.round(clamp(bounds.y + headroom, minY, maxY)),
  };
}
