/*
 * Places the pill and the largest toast by the same rules, adds the compact live transcript beside
 * the pill unless the settings turn it off, and returns the smallest rectangle round them all.
 */
import type { Rectangle } from "../../../shared/overlay/overlay-geometry.ts";
import { getOverlayGeometry, overlayState } from "../overlay-state.ts";
import { getIndicatorOverlaySize } from "../overlay-window-policy.ts";
import { placePreview } from "../preview/overlay-preview.ts";
import { MAX_TOAST_SIZE } from "../toasts/overlay-toast-layout.ts";
import { getDisplayUnderCursor, getOverlayLeasedDisplay } from "./overlay-display-lease.ts";
import { findOverlayBounds } from "./overlay-placement.ts";

/** The part of the screen in which the pill, its live transcript and toasts appear. */
export function getOverlayReach(): Rectangle {
  const geometry = getOverlayGeometry();
  const [pill, toast] = [getIndicatorOverlaySize(geometry), MAX_TOAST_SIZE].map((size) =>
    findOverlayBounds({
      size,
      pill: geometry.windowWithoutPreview,
      // A leased display comes before the one under the cursor.
      cursorDisplay: () => getOverlayLeasedDisplay() ?? getDisplayUnderCursor(),
    }),
  ) as [Rectangle, Rectangle];
  const hasPreview = overlayState.config.liveTranscriptPreviewMode !== "off";
  const parts = [pill, toast, ...(hasPreview ? [placePreview(pill, "compact")] : [])];
  // Width and height are the furthest right and bottom edges less this corner: parts spanning 100
  // to 300 and 50 to 250 give x 50 and width 250.
  const x = Math.min(...parts.map((part) => part.x));
  const y = Math.min(...parts.map((part) => part.y));
  return {
    x,
    y,
    width: Math.max(...parts.map((part) => part.x + part.width)) - x,
    height: Math.max(...parts.map((part) => part.y + part.height)) - y,
  };
}
