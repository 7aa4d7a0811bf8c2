import { screen } from "electron";
import type {
  OverlayInteractionRegion,
  OverlayPayload,
} from "../../shared/overlay/overlay-payload.ts";
import type { OverlayPhase } from "../../shared/overlay/overlay-session.ts";
import { getOverlayWindowSnapshot, logOverlayDiagnostic } from "./overlay-diagnostics.ts";
import {
  getOverlayWindow,
  isOverlayHeld,
  overlayState,
  shouldShowIdleQuickLine,
} from "./overlay-state.ts";
import { setOverlayToastHover } from "./overlay-toasts.ts";
import { isPointInsideRect, normalizeOverlayInteractionRegion } from "./overlay-window-policy.ts";

/** One frame: the pill must take the click that follows the pointer's arrival. */
const OVERLAY_INTERACTION_REGION_INTERVAL_MS = 16;

let tracker: NodeJS.Timeout | null = null;

function applyMousePassthrough(enabled: boolean): void {
  const window = getOverlayWindow();
  if (!window || overlayState.mousePassthrough === enabled) return;
  // The page still sees the pointer move, so that it can tell when it is over the pill.
  if (enabled) window.setIgnoreMouseEvents(true, { forward: true });
  else window.setIgnoreMouseEvents(false);
  overlayState.mousePassthrough = enabled;
  logOverlayDiagnostic("mouse-passthrough-changed", {
    enabled,
    window: getOverlayWindowSnapshot(),
  });
}

export function setOverlayMousePassthrough(enabled: boolean): void {
  applyMousePassthrough(enabled);
  startOverlayInteractionRegionTracker();
}

function getOverlayInteractionPhase(): OverlayPhase {
  if (overlayState.toasts.active) return "toast";
  return shouldShowIdleQuickLine() ? "idle" : overlayState.indicator.phase;
}

/** Nothing is there to click, wherever the pointer goes. */
const isUntouchable = (phase: OverlayPhase): boolean =>
  phase === "hidden" || (phase === "idle" && !overlayState.idleHovered && !isOverlayHeld());

function shouldLetClicksThrough(phase: OverlayPhase): boolean {
  if (isUntouchable(phase)) return true;
  if (isOverlayHeld()) return false;
  const { interactionRegion: region } = overlayState;
  const window = getOverlayWindow();
  if (!region || !window?.isVisible()) return false;
  const { x, y } = window.getBounds();
  const onScreen = { ...region, x: x + region.x, y: y + region.y };
  return !isPointInsideRect(screen.getCursorScreenPoint(), onScreen);
}

/** The window is larger than the pill; what lies under its empty parts must stay clickable. */
export function syncOverlayMouseEvents(payload?: Pick<OverlayPayload, "phase">): void {
  if (!getOverlayWindow()) return;
  setOverlayMousePassthrough(
    shouldLetClicksThrough(payload?.phase ?? getOverlayInteractionPhase()),
  );
}

export function reportOverlayInteractionRegion(region: OverlayInteractionRegion): boolean {
  const window = getOverlayWindow();
  const clipped = window && normalizeOverlayInteractionRegion(region, window.getBounds());
  if (!clipped) return false;
  overlayState.interactionRegion = clipped;
  syncOverlayMouseEvents();
  return true;
}

function followPointer(): void {
  const phase = getOverlayInteractionPhase();
  const clicksFallThrough = shouldLetClicksThrough(phase);
  applyMousePassthrough(clicksFallThrough);
  // A page that is being reloaded, or gets no more mouse events, does not see the pointer leave.
  if (clicksFallThrough) setOverlayToastHover(false);
  // At rest this would be most of what the application does. The next change starts it again.
  if (isUntouchable(phase)) stopOverlayInteractionRegionTracker();
}

export function startOverlayInteractionRegionTracker(): void {
  if (!getOverlayWindow()) return;
  tracker ??= setInterval(followPointer, OVERLAY_INTERACTION_REGION_INTERVAL_MS).unref();
}

export function stopOverlayInteractionRegionTracker(): void {
  if (tracker) clearInterval(tracker);
  tracker = null;
}
