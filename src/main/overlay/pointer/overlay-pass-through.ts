import type { OverlayInteractionRegion } from "../../../shared/overlay/overlay-payload.ts";
import type { OverlayPhase } from "../../../shared/overlay/overlay-session.ts";
import { overlayDrawn } from "../overlay-draw.ts";
import { getOverlayWindow } from "../overlay-state.ts";
import { normalizeOverlayInteractionRegion } from "../overlay-window-policy.ts";
import { setOverlayToastHover } from "../toasts/overlay-toasts.ts";
import { isPointerOnToast, isUntouchable, syncOverlayMouseEvents } from "./overlay-mouse.ts";
import { pointerState } from "./pointer-state.ts";

/** One frame: the pill must take the click that follows the pointer's arrival. */
const OVERLAY_INTERACTION_REGION_INTERVAL_MS = 16;

let tracker: NodeJS.Timeout | null = null;
let drawnPhase: OverlayPhase = "hidden";

function startOverlayInteractionRegionTracker(): void {
  tracker ??= setInterval(followPointer, OVERLAY_INTERACTION_REGION_INTERVAL_MS).unref();
}

function followPointer(): void {
  syncOverlayMouseEvents(drawnPhase);
  // Its page sees neither a pointer that rests where the toast appears, nor always one that leaves.
  setOverlayToastHover(isPointerOnToast());
  // At rest this would be most of what the application does. The next change starts it again.
  if (isUntouchable(drawnPhase)) stopOverlayInteractionRegionTracker();
}

export function stopOverlayInteractionRegionTracker(): void {
  if (tracker) clearInterval(tracker);
  tracker = null;
}

export function reportOverlayInteractionRegion(region: OverlayInteractionRegion): boolean {
  const window = getOverlayWindow();
  const clipped = window && normalizeOverlayInteractionRegion(region, window.getBounds());
  if (!clipped) return false;
  pointerState.interactionRegion = clipped;
  syncOverlayMouseEvents(drawnPhase);
  startOverlayInteractionRegionTracker();
  return true;
}

overlayDrawn.subscribe(({ phase }) => {
  drawnPhase = phase;
  startOverlayInteractionRegionTracker();
});
