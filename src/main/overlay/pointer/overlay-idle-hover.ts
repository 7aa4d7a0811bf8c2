/*
 * Opens and closes the idle mini bar by polling the cursor, and hands a right click on the open
 * bar to a handler set from outside. Each drawn phase starts or stops the poll. A tick compares
 * the cursor with a hit box and, on a change, sets the shared hover flag and redraws. An open
 * menu, and a short pause after it, keep the bar from collapsing.
 */
import { type BrowserWindow, type ContextMenuParams, screen } from "electron";
import { errorMessage } from "../../../shared/errors/error-message.ts";
import { overlayDrawn, refreshOverlayState } from "../overlay-draw.ts";
import { getOverlayGeometry, getOverlayWindow, shouldShowIdleQuickLine } from "../overlay-state.ts";
import { getIdleOverlayHoverBounds, isPointInsideRect } from "../overlay-window-policy.ts";
import { placementState } from "../placement/placement-state.ts";
import { syncOverlayMouseEvents } from "./overlay-mouse.ts";
import { isOverlayHeld, pointerState } from "./pointer-state.ts";

const OVERLAY_IDLE_HOVER_INTERVAL_MS = 50;
const MENU_CLOSED_HOVER_PAUSE_MS = 100;

type OverlayIdleContextMenuHandler = (request: {
  window: BrowserWindow;
  params: ContextMenuParams;
}) => void;

let tracker: NodeJS.Timeout | null = null;
let contextMenuHandler: OverlayIdleContextMenuHandler | null = null;

const isIdleLineOnScreen = (): boolean =>
  (getOverlayWindow()?.isVisible() ?? false) && shouldShowIdleQuickLine();

export function stopOverlayIdleHoverTracker(): void {
  if (tracker) clearInterval(tracker);
  tracker = null;
}

function updateOverlayIdleHoverFromPointer(): void {
  const window = getOverlayWindow();
  if (!window || !isIdleLineOnScreen()) return;
  if (isOverlayHeld()) return;
  const currentlyHovered = pointerState.idleHovered;
  if (currentlyHovered && Date.now() < pointerState.hoverCollapsePausedUntilMs) return;
  // The hit box depends on the present hover state, so the area that keeps the bar open may differ
  // from the one that opens it.
  const hitBox = getIdleOverlayHoverBounds({
    windowBounds: window.getBounds(),
    geometry: getOverlayGeometry(),
    hovered: currentlyHovered,
  });
  const hovered = isPointInsideRect(screen.getCursorScreenPoint(), hitBox);
  if (hovered !== currentlyHovered) setOverlayIdleHoverState(hovered);
}

export function setOverlayIdleHoverState(hovered: boolean): void {
  if (!getOverlayWindow() || !shouldShowIdleQuickLine()) return;
  // With the menu open the cursor may well be off the bar, so a request to close it is dropped.
  if (!hovered && pointerState.idleMenuOpen) return;
  if (hovered === pointerState.idleHovered) {
    syncOverlayMouseEvents("idle");
    return;
  }
  pointerState.idleHovered = hovered;
  refreshOverlayState();
}

export function setOverlayIdleContextMenuHandler(
  handler: OverlayIdleContextMenuHandler | null,
): void {
  contextMenuHandler = handler;
}

/**
 * On closing, the pause is set before the immediate look at the pointer, which therefore cannot
 * collapse the bar. Closed at 1000 ms, the bar stays until at least 1100, and a later tick
 * decides.
 */
export function setOverlayIdleContextMenuOpen(open: boolean): void {
  pointerState.idleMenuOpen = open;
  pointerState.hoverCollapsePausedUntilMs = open ? 0 : Date.now() + MENU_CLOSED_HOVER_PAUSE_MS;
  if (open) syncOverlayMouseEvents("idle");
  else updateOverlayIdleHoverFromPointer();
}

/** A right click on the open mini bar gets the application's menu instead of the page's. */
export function attachOverlayIdleContextMenu(window: BrowserWindow): void {
  window.webContents.on("context-menu", (event, params) => {
    const isEligible = isIdleLineOnScreen() && pointerState.idleHovered && !placementState.dragging;
    if (!contextMenuHandler || !isEligible) return;
    event.preventDefault();
    setOverlayIdleContextMenuOpen(true);
    try {
      contextMenuHandler({ window, params });
    } catch (error) {
      console.error("Failed to open idle mini bar context menu:", errorMessage(error));
      // The flag was set before the handler ran. Left set after a failure, it would block every
      // later collapse.
      setOverlayIdleContextMenuOpen(false);
    }
  });
}

overlayDrawn.subscribe(({ phase }) => {
  if (phase !== "idle") stopOverlayIdleHoverTracker();
  else {
    // Repeated idle draws keep the one running timer, and unref lets the process end despite it.
    tracker ??= setInterval(
      updateOverlayIdleHoverFromPointer,
      OVERLAY_IDLE_HOVER_INTERVAL_MS,
    ).unref();
  }
});
