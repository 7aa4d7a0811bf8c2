import {
  type LooseSize,
  normalizeOverlaySize,
  type Size,
} from "../../../shared/overlay/overlay-geometry.ts";
import { isOverlaySessionVisible } from "../../../shared/overlay/overlay-session.ts";
import { sendToSurface } from "../../surfaces/window-state.ts";
import { placeCard } from "../card-window.ts";
import { refreshOverlayState } from "../overlay-draw.ts";
import {
  buildOverlayPayload,
  getCurrentOverlayTargetSize,
  getOverlayGeometry,
  getOverlayWindow,
  overlayState,
} from "../overlay-state.ts";
import { bringOverlayToFront } from "../overlay-window-level.ts";
import { getIndicatorOverlaySize } from "../overlay-window-policy.ts";
import { pauseHoverCollapse } from "../pointer/pointer-state.ts";
import { syncOverlayPreviewWindow } from "../preview/overlay-preview.ts";
import {
  getOverlayPayloadSnapshot,
  getOverlayWindowSnapshot,
  getPaintProgress,
  logOverlayDiagnostic,
} from "../window-diagnostics.ts";
import { keepOverlayPosition, placeOverlayWindow } from "./overlay-placement.ts";
import { placementState } from "./placement-state.ts";

const OVERLAY_CURSOR_POSITION_INTERVAL_MS = process.platform === "darwin" ? 250 : 500;
const RESIZE_HOVER_PAUSE_MS = 250;

let tracker: NodeJS.Timeout | null = null;

export function startOverlayPositionTracker(): void {
  tracker ??= setInterval(() => {
    const followsCursor =
      overlayState.config.positionMode === "cursor-display" && !placementState.displayLease;
    if (followsCursor && getOverlayWindow()?.isVisible()) placeOverlayWindow();
  }, OVERLAY_CURSOR_POSITION_INTERVAL_MS).unref();
}

export function stopOverlayPositionTracker(): void {
  if (tracker) clearInterval(tracker);
  tracker = null;
}

/** For changes of the displays, which the system answers by moving windows itself. */
export function positionOverlayWindow(): void {
  placementState.appliedBounds = null;
  refreshOverlayState();
}

export function reassertOverlayAfterWake(): void {
  const payload = buildOverlayPayload();
  const shouldBeVisible = isOverlaySessionVisible(payload);
  logOverlayDiagnostic("wake-reassert-check", {
    shouldBeVisible,
    payload: getOverlayPayloadSnapshot(payload),
    ...getPaintProgress(),
    window: getOverlayWindowSnapshot(),
  });
  if (!shouldBeVisible || !getOverlayWindow()?.isVisible()) return;
  bringOverlayToFront();
  logOverlayDiagnostic("wake-reasserted", {
    payload: getOverlayPayloadSnapshot(payload),
    window: getOverlayWindowSnapshot(),
  });
}

/** Moves the window's top-left corner, wherever that is; the end of the drag puts it right. */
export function moveOverlayTo(x: number, y: number): void {
  const window = getOverlayWindow();
  if (!window) return;
  // A toast that comes during a drag gets its size at the end: the user moves the pill.
  const size = placementState.dragging
    ? getIndicatorOverlaySize(getOverlayGeometry())
    : getCurrentOverlayTargetSize();
  placeCard(window, { x: Math.round(x), y: Math.round(y), ...size });
  placementState.appliedBounds = null;
  // Nothing else changes, and this happens at every move of the pointer.
  syncOverlayPreviewWindow();
}

export function beginOverlayManualDrag(): void {
  placementState.dragging = true;
  refreshOverlayState();
}

/** Whether there was a drag to finish. */
export function finishOverlayManualDrag(): boolean {
  if (!placementState.dragging) return false;
  placementState.dragging = false;
  // Whoever drags the pill wants it to stay there.
  overlayState.config = { ...overlayState.config, positionMode: "fixed" };
  const window = getOverlayWindow();
  if (window) keepOverlayPosition(window.getBounds(), { save: true });
  refreshOverlayState();
  return true;
}

export function resizeOverlaySize(
  requestedSize: LooseSize,
  { persist = false }: { persist?: boolean } = {},
): Size {
  const size = normalizeOverlaySize(requestedSize);
  overlayState.config = { ...overlayState.config, size };
  pauseHoverCollapse(RESIZE_HOVER_PAUSE_MS);
  const window = getOverlayWindow();
  if (!window) return size;
  const { x, y } = placementState.appliedBounds ?? window.getBounds();
  keepOverlayPosition({ x, y, ...getCurrentOverlayTargetSize() }, { save: persist });
  sendToSurface("overlay", "overlay-style", overlayState.config);
  refreshOverlayState();
  return size;
}
