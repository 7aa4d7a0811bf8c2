import { type Display, screen } from "electron";
import { overlayState } from "../overlay-state.ts";
import { getOverlayDisplayLeaseAction } from "../overlay-state-policy.ts";
import { placementState } from "./placement-state.ts";

export const getDisplayUnderCursor = (): Display =>
  screen.getDisplayNearestPoint(screen.getCursorScreenPoint());

export function syncOverlayDisplayLease(): void {
  const { active, pending, unread } = overlayState.toasts;
  const action = getOverlayDisplayLeaseAction({
    positionMode: overlayState.config.positionMode,
    phase: overlayState.indicator.phase,
    hasActiveToast: active !== null,
    hasPendingToast: pending !== null || unread.length > 0,
    hasLease: placementState.displayLease !== null,
  });
  if (action !== "acquire" && action !== "release") return;
  placementState.displayLease =
    action === "acquire" ? { displayId: getDisplayUnderCursor().id } : null;
}

/** The display of the current session; one that was unplugged ends the lease. */
export function getOverlayLeasedDisplay(): Display | null {
  const { displayLease } = placementState;
  if (!displayLease) return null;
  const display = screen.getAllDisplays().find(({ id }) => id === displayLease.displayId);
  if (!display) placementState.displayLease = null;
  return display ?? null;
}
