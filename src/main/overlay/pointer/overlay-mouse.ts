import { screen } from "electron";
import type { OverlayPhase } from "../../../shared/overlay/overlay-session.ts";
import { setClickThrough } from "../card-window.ts";
import { getOverlayWindow, overlayState } from "../overlay-state.ts";
import { isPointInsideRect } from "../overlay-window-policy.ts";
import { getOverlayWindowSnapshot, logOverlayDiagnostic } from "../window-diagnostics.ts";
import { getDoubleClickRestMs, isOverlayHeld, pointerState } from "./pointer-state.ts";

/** Nothing is there to click, wherever the pointer goes. */
export const isUntouchable = (phase: OverlayPhase): boolean =>
  phase === "hidden"
    ? getDoubleClickRestMs() <= 0
    : phase === "idle" && !pointerState.idleHovered && !isOverlayHeld();

function shouldLetClicksThrough(phase: OverlayPhase): boolean {
  if (isUntouchable(phase)) return true;
  if (isOverlayHeld()) return false;
  const { interactionRegion: region } = pointerState;
  const window = getOverlayWindow();
  if (!window?.isVisible()) return false;
  // A toast fills its window; the region of the pill that stood there before says nothing of it.
  if (phase === "toast") return !isPointerOnToast();
  if (!region) return false;
  const { x, y } = window.getBounds();
  const onScreen = { ...region, x: x + region.x, y: y + region.y };
  return !isPointInsideRect(screen.getCursorScreenPoint(), onScreen);
}

export function isPointerOnToast(): boolean {
  const window = getOverlayWindow();
  if (!(overlayState.toasts.active && window?.isVisible())) return false;
  return isPointInsideRect(screen.getCursorScreenPoint(), window.getBounds());
}

/**
 * The window is larger than the pill; what lies under its empty parts must stay clickable. Answers
 * whether clicks fall through now.
 */
export function syncOverlayMouseEvents(phase: OverlayPhase): boolean {
  const enabled = shouldLetClicksThrough(phase);
  const window = getOverlayWindow();
  if (window && setClickThrough(window, enabled)) {
    logOverlayDiagnostic("mouse-passthrough-changed", {
      enabled,
      window: getOverlayWindowSnapshot(),
    });
  }
  return enabled;
}
