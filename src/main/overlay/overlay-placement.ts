import { screen } from "electron";
import {
  type LooseSize,
  normalizeOverlaySize,
  type Rectangle,
  type Size,
} from "../../shared/overlay/overlay-geometry.ts";
import { isOverlaySessionVisible } from "../../shared/overlay/overlay-session.ts";
import { sendToSurface } from "../surfaces/window-state.ts";
import {
  getOverlayPayloadSnapshot,
  getOverlayWindowSnapshot,
  getPaintProgress,
  logOverlayDiagnostic,
} from "./overlay-diagnostics.ts";
import {
  getDisplayUnderCursor,
  getOverlayLeasedDisplay,
  syncOverlayDisplayLease,
} from "./overlay-display-lease.ts";
import { setOverlayMousePassthrough, syncOverlayMouseEvents } from "./overlay-pass-through.ts";
import {
  loadOverlayPosition,
  type OverlayPosition,
  saveOverlayPosition,
} from "./overlay-position-file.ts";
import { syncOverlayPreviewWindow } from "./overlay-preview.ts";
import {
  buildOverlayPayload,
  getCurrentOverlayTargetSize,
  getOverlayGeometry,
  getOverlayWindow,
  overlayState,
} from "./overlay-state.ts";
import { bringOverlayToFront } from "./overlay-window-level.ts";
import {
  clampOverlayAnchorToWorkArea,
  getBoundsFromBottomCenter,
  getIndicatorOverlaySize,
  OVERLAY_EDGE_PAD_X,
  OVERLAY_EDGE_PAD_Y,
} from "./overlay-window-policy.ts";

const OVERLAY_MARGIN = 12;
const OVERLAY_CURSOR_POSITION_INTERVAL_MS = process.platform === "darwin" ? 250 : 500;
const RESIZE_HOVER_PAUSE_MS = 250;

let userPosition: OverlayPosition | null = null;
let tracker: NodeJS.Timeout | null = null;

/** Where the user has put the pill in this run counts, also when that could not be written. */
export function readSavedOverlayPosition(): void {
  userPosition ??= loadOverlayPosition();
}

const clamp = (value: number, min: number, max: number): number =>
  Math.max(min, Math.min(value, max));

/** The corner in which the pill stands until the user puts it somewhere else. */
function getDefaultPosition(pill: Size): OverlayPosition {
  const { workArea: area } = screen.getPrimaryDisplay();
  return {
    x: area.x + area.width - OVERLAY_MARGIN - pill.width,
    y: area.y + area.height - OVERLAY_MARGIN - pill.height,
  };
}

/** On the pill's bottom centre, or as near to it as the work area allows: toasts are wider. */
function getBoundsAroundPill({ x, y }: OverlayPosition, pill: Size, size: Size): Rectangle {
  const centerX = x + pill.width / 2;
  const bottom = y + pill.height;
  const wanted = getBoundsFromBottomCenter(centerX, bottom, size);
  const { workArea: area } = screen.getDisplayMatching(wanted);
  const sidePad = OVERLAY_EDGE_PAD_X + size.width / 2;
  return getBoundsFromBottomCenter(
    Math.round(clamp(centerX, area.x + sidePad, area.x + area.width - sidePad)),
    Math.round(
      clamp(
        bottom,
        area.y + size.height + OVERLAY_EDGE_PAD_Y,
        area.y + area.height - OVERLAY_EDGE_PAD_Y,
      ),
    ),
    size,
  );
}

interface PlacementInput {
  size: Size;
  pill: Size;
  /** The display on which the pill stays while it follows the cursor. */
  cursorDisplay: () => { workArea: Rectangle };
}

/** Where a window of that size stands, by the placement that the settings ask for. */
export function findOverlayBounds({ size, pill, cursorDisplay }: PlacementInput): Rectangle {
  if (overlayState.config.positionMode === "cursor-display") {
    const { workArea: area } = cursorDisplay();
    return getBoundsFromBottomCenter(
      Math.round(area.x + area.width / 2),
      Math.round(area.y + area.height - OVERLAY_MARGIN),
      size,
    );
  }
  return getBoundsAroundPill(userPosition ?? getDefaultPosition(pill), pill, size);
}

export function positionOverlayWindow(): void {
  const window = getOverlayWindow();
  if (!window) return;
  if (overlayState.config.positionMode === "cursor-display") syncOverlayDisplayLease();
  const size = getCurrentOverlayTargetSize();
  const bounds = findOverlayBounds({
    size,
    pill: getOverlayGeometry().windowWithoutPreview,
    cursorDisplay: () => getOverlayLeasedDisplay() ?? getDisplayUnderCursor(),
  });
  window.setBounds(bounds, false);
  overlayState.lastSyncedTargetSize = size;
  syncOverlayPreviewWindow();
}

export function syncOverlayWindowBounds(): void {
  if (!getOverlayWindow() || overlayState.dragging) return;
  const size = getCurrentOverlayTargetSize();
  const last = overlayState.lastSyncedTargetSize;
  if (last?.width !== size.width || last.height !== size.height) positionOverlayWindow();
}

export function startOverlayPositionTracker(): void {
  tracker ??= setInterval(() => {
    const followsCursor =
      overlayState.config.positionMode === "cursor-display" &&
      !overlayState.displayLease &&
      !overlayState.dragging;
    if (followsCursor && getOverlayWindow()?.isVisible()) positionOverlayWindow();
  }, OVERLAY_CURSOR_POSITION_INTERVAL_MS).unref();
}

export function stopOverlayPositionTracker(): void {
  if (tracker) clearInterval(tracker);
  tracker = null;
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
  syncOverlayWindowBounds();
  logOverlayDiagnostic("wake-reasserted", {
    payload: getOverlayPayloadSnapshot(payload),
    window: getOverlayWindowSnapshot(),
  });
}

/** Moves the window's top-left corner, wherever that is; the end of the drag puts it right. */
export function moveOverlayTo(x: number, y: number): void {
  const window = getOverlayWindow();
  if (!window) return;
  overlayState.lastSyncedTargetSize = null;
  // A toast that comes during a drag gets its size at the end: the user moves the pill.
  const size = overlayState.dragging
    ? getIndicatorOverlaySize(getOverlayGeometry())
    : getCurrentOverlayTargetSize();
  window.setBounds({ x: Math.round(x), y: Math.round(y), ...size }, false);
  syncOverlayPreviewWindow();
}

export function beginOverlayManualDrag(): void {
  overlayState.dragging = true;
  setOverlayMousePassthrough(false);
}

/** Whether there was a drag to finish. */
export function finishOverlayManualDrag(): boolean {
  if (!overlayState.dragging) return false;
  overlayState.dragging = false;
  snapAndSaveOverlayPosition();
  syncOverlayMouseEvents();
  return true;
}

function snapAndSaveOverlayPosition({ save = true }: { save?: boolean } = {}): void {
  const window = getOverlayWindow();
  if (!window) return;
  const bounds = window.getBounds();
  const pill = getOverlayGeometry().windowWithoutPreview;
  const { workArea } = screen.getDisplayMatching(bounds);
  userPosition = clampOverlayAnchorToWorkArea(pill, bounds, workArea);
  const size = getCurrentOverlayTargetSize();
  window.setBounds(getBoundsAroundPill(userPosition, pill, size), false);
  overlayState.lastSyncedTargetSize = size;
  syncOverlayPreviewWindow();
  if (save) saveOverlayPosition(userPosition);
}

export function resizeOverlaySize(
  requestedSize: LooseSize,
  { persist = false }: { persist?: boolean } = {},
): Size {
  const size = normalizeOverlaySize(requestedSize);
  overlayState.config = { ...overlayState.config, size };
  overlayState.hoverCollapsePausedUntilMs = Date.now() + RESIZE_HOVER_PAUSE_MS;
  const window = getOverlayWindow();
  if (!window) return size;
  const { x, y } = window.getBounds();
  moveOverlayTo(x, y);
  snapAndSaveOverlayPosition({ save: persist });
  sendToSurface("overlay", "overlay-style", overlayState.config);
  syncOverlayPreviewWindow();
  return size;
}
