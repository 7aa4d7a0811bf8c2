import { screen } from "electron";
import { clamp, type Rectangle, type Size } from "../../../shared/overlay/overlay-geometry.ts";
import { placeCard } from "../card-window.ts";
import {
  getCurrentOverlayTargetSize,
  getOverlayGeometry,
  getOverlayWindow,
  overlayState,
} from "../overlay-state.ts";
import {
  clampOverlayAnchorToWorkArea,
  getBoundsFromBottomCenter,
  isSameRectangle,
  OVERLAY_EDGE_PAD_X,
  OVERLAY_EDGE_PAD_Y,
} from "../overlay-window-policy.ts";
import { getDisplayUnderCursor, getOverlayLeasedDisplay } from "./overlay-display-lease.ts";
import {
  loadOverlayPosition,
  type OverlayPosition,
  saveOverlayPosition,
} from "./overlay-position-file.ts";
import { placementState } from "./placement-state.ts";

const OVERLAY_MARGIN = 12;

let userPosition: OverlayPosition | null = null;

/** Where the user has put the pill in this run counts, also when that could not be written. */
export function readSavedOverlayPosition(): void {
  userPosition ??= loadOverlayPosition();
}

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
  // Not rounded here: half a pixel of an odd width would move the pill at every turn.
  return getBoundsFromBottomCenter(
    clamp(centerX, area.x + sidePad, area.x + area.width - sidePad),
    clamp(
      bottom,
      area.y + size.height + OVERLAY_EDGE_PAD_Y,
      area.y + area.height - OVERLAY_EDGE_PAD_Y,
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

/** Puts the window where it belongs, unless the user holds it. */
export function placeOverlayWindow(): void {
  const window = getOverlayWindow();
  if (!window || placementState.dragging) return;
  const bounds = findOverlayBounds({
    size: getCurrentOverlayTargetSize(),
    pill: getOverlayGeometry().windowWithoutPreview,
    cursorDisplay: () => getOverlayLeasedDisplay() ?? getDisplayUnderCursor(),
  });
  if (isSameRectangle(bounds, placementState.appliedBounds)) return;
  placementState.appliedBounds = bounds;
  placeCard(window, bounds);
}

/** The pill belongs from now on where it stands in this window, or as near as it fits. */
export function keepOverlayPosition(bounds: Rectangle, { save }: { save: boolean }): void {
  const pill = getOverlayGeometry().windowWithoutPreview;
  const { workArea } = screen.getDisplayMatching(bounds);
  userPosition = clampOverlayAnchorToWorkArea(pill, bounds, workArea);
  if (save) saveOverlayPosition(userPosition);
}
