import { DOUBLE_CLICK_MS } from "../../../shared/double-click.ts";
import type { OverlayInteractionRegion } from "../../../shared/overlay/overlay-payload.ts";
import { placementState } from "../placement/placement-state.ts";

/** What the pointer does to the overlay. */
export const pointerState = {
  idleHovered: false,
  idleMenuOpen: false,
  /** Until then a pointer that has left does not close the idle mini bar. */
  hoverCollapsePausedUntilMs: 0,
  /** Where the page has something to click. */
  interactionRegion: null as Required<OverlayInteractionRegion> | null,
  endedAtMs: Number.NEGATIVE_INFINITY,
};

/** The pill goes from under the pointer, and the program below must not get the second press of a double click. */
export function noteEndByClick(): void {
  pointerState.endedAtMs = performance.now();
}

/** For how long that press may still come; 0 or less when it no longer does. */
export const getDoubleClickRestMs = (): number =>
  pointerState.endedAtMs + DOUBLE_CLICK_MS - performance.now();

export function closeIdleMiniBar(): void {
  pointerState.idleHovered = false;
}

export function pauseHoverCollapse(durationMs: number): void {
  pointerState.hoverCollapsePausedUntilMs = Date.now() + durationMs;
}

/** The page draws itself anew, and will report it again. */
export function forgetInteractionRegion(): void {
  pointerState.interactionRegion = null;
}

/** The window is gone, with its menu. */
export function forgetPointer(): void {
  pointerState.idleHovered = false;
  pointerState.idleMenuOpen = false;
  forgetInteractionRegion();
}

/** The user drags or resizes the pill, has its menu open, or may click once more. */
export function isOverlayHeld(): boolean {
  const { idleMenuOpen, interactionRegion } = pointerState;
  const isMoved = placementState.dragging || interactionRegion?.capturing === true;
  return isMoved || idleMenuOpen || getDoubleClickRestMs() > 0;
}
