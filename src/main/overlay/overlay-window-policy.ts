import type { OverlayGeometry, Rectangle, Size } from "../../shared/overlay/overlay-geometry.ts";
import type { OverlayInteractionRegion } from "../../shared/overlay/overlay-payload.ts";

export { normalizeOverlayConfig } from "../../shared/overlay/overlay-config.ts";

type Point = { x: number; y: number };

/** What a clamped pill keeps free at the edges of the work area. */
export const OVERLAY_EDGE_PAD_X = 4;
export const OVERLAY_EDGE_PAD_Y = 1;

/** Room above the pill for the recording mode switcher. */
const MIN_HEADROOM = 12;
const HEADROOM = 19;

const rounded = (value: unknown): number => Math.round(Number(value) || 0);
const clamp = (value: number, min: number, max: number): number =>
  Math.max(min, Math.min(value, max));

/** The window keeps one size for all states, so that the pill never jumps when the state changes. */
export function shouldReserveModeSwitcherHeadroom(_overlayPayload?: unknown): boolean {
  return true;
}

export function getIndicatorOverlaySize(
  _overlayPayload: unknown = {},
  { geometry }: { geometry?: OverlayGeometry; indicatorState?: unknown } = {},
): Size {
  if (!geometry) return { width: 0, height: 0 };
  const { width, height } = geometry.windowWithoutPreview;
  return { width, height: height + Math.max(MIN_HEADROOM, Math.round(HEADROOM * geometry.scale)) };
}

export function getBoundsFromBottomCenter(
  anchorCenterX: number,
  anchorBottom: number,
  size: Partial<Size> = {},
): Rectangle {
  const width = rounded(size.width);
  const height = rounded(size.height);
  return {
    x: Math.round(anchorCenterX - width / 2),
    y: Math.round(anchorBottom - height),
    width,
    height,
  };
}

/** The left and top edges belong to the rectangle, the right and bottom ones do not. */
export function isPointInsideRect(
  point: Partial<Point> = {},
  rect: Partial<Rectangle> = {},
): boolean {
  const [x, y, left, top, width, height] = [
    point.x,
    point.y,
    rect.x,
    rect.y,
    rect.width,
    rect.height,
  ].map((value) => Number(value ?? Number.NaN)) as [number, number, number, number, number, number];
  if (![x, y, left, top, width, height].every(Number.isFinite)) return false;
  return x >= left && x < left + width && y >= top && y < top + height;
}

/** The region clipped to the window; null when nothing of it is left. */
export function normalizeOverlayInteractionRegion(
  region: Partial<OverlayInteractionRegion> = {},
  windowBounds: Partial<Size> = {},
): Required<OverlayInteractionRegion> | null {
  const windowWidth = Math.max(0, rounded(windowBounds.width));
  const windowHeight = Math.max(0, rounded(windowBounds.height));
  const [x, y, width, height] = [region.x, region.y, region.width, region.height].map((value) =>
    Math.round(Number(value ?? Number.NaN)),
  ) as [number, number, number, number];
  if (![x, y, width, height].every(Number.isFinite)) return null;
  const left = clamp(x, 0, windowWidth);
  const top = clamp(y, 0, windowHeight);
  const right = Math.min(windowWidth, x + width);
  const bottom = Math.min(windowHeight, y + height);
  if (width <= 0 || height <= 0 || right <= left || bottom <= top) return null;
  return {
    x: left,
    y: top,
    width: right - left,
    height: bottom - top,
    capturing: region.capturing === true,
  };
}

interface IdleHoverInput {
  windowBounds?: Partial<Rectangle>;
  geometry?: OverlayGeometry;
}

/** Around the thin line at first, around the whole pill once it has opened. */
export function getIdleOverlayHoverBounds({
  windowBounds = {},
  geometry,
  hovered = false,
}: IdleHoverInput & { hovered?: boolean } = {}): Rectangle {
  const area = {
    x: rounded(windowBounds.x),
    y: rounded(windowBounds.y),
    width: Math.max(0, rounded(windowBounds.width)),
    height: Math.max(0, rounded(windowBounds.height)),
  };
  if (!geometry) return area;
  const scale = Math.max(1, geometry.scale || 1);
  const pill = hovered ? geometry.compactTranscription : geometry.idleLine;
  const pillWidth = Math.max(1, Math.round(pill.width));
  const pillHeight = Math.max(1, Math.round(pill.height));
  const width = Math.min(
    area.width,
    Math.max(pillWidth + Math.round(16 * scale), Math.round(48 * scale)),
  );
  const height = Math.min(
    area.height,
    Math.max(pillHeight + Math.round(12 * scale), Math.round(16 * scale)),
  );
  return {
    x: area.x + Math.round((area.width - width) / 2),
    y: area.y + area.height - height,
    width,
    height,
  };
}

export function shouldIdleOverlayBeHovered({
  point,
  currentlyHovered = false,
  ...input
}: IdleHoverInput & { point?: Partial<Point>; currentlyHovered?: boolean } = {}): boolean {
  return isPointInsideRect(
    point,
    getIdleOverlayHoverBounds({ ...input, hovered: currentlyHovered }),
  );
}

/** Where the pill's top-left corner comes to stand after a drag or a resize. */
export function clampOverlayAnchorToWorkArea(input: {
  anchorPillSize: Size;
  bounds: Rectangle;
  edgePadX: number;
  edgePadY: number;
  workArea: Rectangle;
}): Point {
  const { anchorPillSize: pill, bounds, edgePadX, edgePadY, workArea } = input;
  const left = bounds.x + Math.round((bounds.width - pill.width) / 2);
  const top = bounds.y + bounds.height - pill.height;
  const maxX = workArea.x + workArea.width - pill.width - edgePadX;
  const maxY = workArea.y + workArea.height - pill.height - edgePadY;
  return {
    x: Math.round(clamp(left, workArea.x + edgePadX, maxX)),
    y: Math.round(clamp(top, workArea.y + edgePadY, maxY)),
  };
}
