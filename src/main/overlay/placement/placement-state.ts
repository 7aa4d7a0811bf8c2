import type { Rectangle } from "../../../shared/overlay/overlay-geometry.ts";

/** What decides where the overlay's window stands, beside the settings. */
export const placementState = {
  /** The display on which the current session stays. */
  displayLease: null as { displayId: number } | null,
  /** The user holds the pill. */
  dragging: false,
  /**
   * What the window was last told, null when it has to be told again. Not what it reports: that is
   * rounded on fractional display scales, and following it would make the pill creep.
   */
  appliedBounds: null as Rectangle | null,
};

/** Its page may never report the end of a drag that is cut off. */
export function letGoOfPill(): void {
  placementState.dragging = false;
}

/** For when somebody else has moved the window, or a new one has come. */
export function forgetAppliedBounds(): void {
  placementState.appliedBounds = null;
}

export function endDisplayLease(): void {
  placementState.displayLease = null;
}
