/*
 * Routes the pointer and keyboard events of the pill to a resize, a drag or a control. Resizing is
 * asked first, then dragging, and a release that neither has used up may press a control. The
 * deduper sits between release and action, so that a pointer release and the click that follows it
 * count once. The view is read through a getter at the time of each event. Window listeners cover
 * the ends that the pill itself does not receive.
 */
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import type { OverlayInputHealth } from "../../src/shared/overlay/overlay-action.ts";
import { createOverlayActionDeduper } from "./action-deduper.ts";
import {
  isOverlayActionEnabled,
  type OverlayActionDescriptor,
  parseOverlayActionDescriptor,
} from "./action-descriptor.ts";
import { createOverlayDragTracker } from "./drag-tracker.ts";
import { readConfiguredOverlaySize } from "./overlay-style.ts";
import type { GestureEndReason, PointerSample } from "./pointer-hold.ts";
import { createOverlayResizeTracker, getResizeBasisWidth } from "./resize-tracker.ts";
import type { OverlayViewState } from "./view-state.ts";

interface GestureOptions {
  getRoot: () => HTMLElement | null;
  getView: () => OverlayViewState;
  runAction: (descriptor: OverlayActionDescriptor, view: OverlayViewState) => void;
  hideIdleHint: () => void;
  setDragging: (dragging: boolean) => void;
  setResizing: (resizing: boolean) => void;
}

interface Control {
  element: HTMLElement;
  descriptor: OverlayActionDescriptor;
}

/**
 * The client coordinates are needed to look up the element under the pointer on release.
 */
type PointerRelease = PointerSample & Pick<PointerEvent, "clientX" | "clientY">;

const CONTROL = "[data-overlay-action]";
const RESIZE_HANDLE = '[data-overlay-resize-handle="true"]';
const DRAG_SURFACE = '[data-overlay-drag-surface="true"]';

function closest(target: EventTarget | null, selector: string): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>(selector) : null;
}

function isDragTarget(target: EventTarget | null): boolean {
  // The handle lies outside dragging even when it sits within the drag surface, or one press would
  // start both gestures.
  if (!closest(target, DRAG_SURFACE) || closest(target, RESIZE_HANDLE)) return false;
  const control = closest(target, CONTROL);
  // A control normally keeps its press to itself; one marked "hybrid" can be pressed or dragged,
  // depending on how far the pointer moves.
  return !control || control.dataset.overlayDragMode === "hybrid";
}

/**
 * Elements other than buttons have no disabled property to read here, so their ARIA attribute is
 * checked as well.
 */
function isElementDisabled(element: HTMLElement): boolean {
  return (
    (element instanceof HTMLButtonElement && element.disabled) ||
    element.getAttribute("aria-disabled") === "true"
  );
}

/** Decides for every pointer event of the pill whether it resizes, drags or presses a control. */
export function createOverlayGestures({
  getRoot,
  getView,
  runAction,
  hideIdleHint,
  setDragging,
  setResizing,
}: GestureOptions) {
  const deduper = createOverlayActionDeduper();
  const getMode = () => getView().mode;

  // The browser throws when the pointer is no longer active. The failure is passed on as false, so
  // the gesture code can carry on without capture.
  function capturePointer(pointerId: number): boolean {
    try {
      getRoot()?.setPointerCapture(pointerId);
      return true;
    } catch {
      return false;
    }
  }

  const drag = createOverlayDragTracker({
    isDragTarget,
    // These are the globals of the page, the position of the window on the screen, and not the
    // coordinates of an event.
    getWindowPosition: () => ({ x: screenX, y: screenY }),
    capturePointer,
    forgetPress: deduper.clearPointer,
    setDragging,
    getMode,
  });
  const resize = createOverlayResizeTracker({
    isResizeHandle: (target) => closest(target, RESIZE_HANDLE) !== null,
    readConfiguredSize: () => readConfiguredOverlaySize(getRoot()),
    getBasisWidth() {
      const { mode, expanded, resizing } = getRoot()?.dataset ?? {};
      // A resize in progress counts as expanded, so the basis width does not switch in the middle
      // of the gesture.
      return getResizeBasisWidth(mode, expanded === "true" || resizing === "true");
    },
    capturePointer,
    setResizing,
    getMode,
  });

  function findControl(target: EventTarget | null): Control | null {
    const element = closest(target, CONTROL);
    // The search climbs the ancestors and could leave the pill, so a control outside the root is
    // turned down.
    if (!element || !getRoot()?.contains(element)) return null;
    const { overlayAction, overlayTargetMode } = element.dataset;
    const descriptor = parseOverlayActionDescriptor(overlayAction, overlayTargetMode);
    return descriptor && { element, descriptor };
  }

  function isEnabled({ element, descriptor }: Control): boolean {
    const { mode, phase, processing, disabled } = getView();
    const elementDisabled = isElementDisabled(element);
    const context = { currentMode: mode, phase, processing, disabled, elementDisabled };
    return isOverlayActionEnabled(descriptor, context);
  }

  function reportInput(event: OverlayInputHealth["event"], action: string, success: boolean): void {
    bridge().overlayInputHealth({ event, action, mode: getMode(), success });
  }

  // Both trackers are told, since the caller does not know which gesture is running. A drag
  // tracker with no running drag sends nothing.
  function endAll(reason: GestureEndReason, pointerId?: number): void {
    resize.handleWindowEnd(reason, pointerId);
    drag.handleWindowEnd(reason, pointerId);
  }

  return {
    endAll,
    handlePointerDown(event: PointerSample): void {
      if (resize.handlePointerDown(event) || event.button !== 0) return;
      // The result is ignored on purpose of the flow below: on a hybrid control the press is noted
      // for both, and a drag that starts later removes the noted press through the callback.
      drag.handlePointerDown(event);
      const control = findControl(event.target);
      if (control) deduper.notePointerDown(event.pointerId, control.descriptor);
    },
    handlePointerMove(event: PointerSample): void {
      if (!resize.handlePointerMove(event)) drag.handlePointerMove(event);
    },
    handlePointerUp(event: PointerRelease): void {
      // A release that ended a gesture stops here, so it does not press the control on which it
      // happens to land.
      if (resize.handlePointerUp(event) || drag.handlePointerUp(event) || event.button !== 0)
        return;
      // While the root holds the pointer, the event no longer names the control below it.
      const control =
        findControl(event.target) ??
        findControl(document.elementFromPoint(event.clientX, event.clientY));
      if (!control) {
        // The same pointer id can come back, as it does for a mouse, so a press left behind would
        // make the next release look like a mismatch.
        deduper.clearPointer(event.pointerId);
        return;
      }
      const { descriptor } = control;
      const verdict = deduper.resolvePointerUp(event.pointerId, descriptor, performance.now());
      if (verdict.missingPointerDown) {
        reportInput("action-missing-down-recovered", descriptor.type, verdict.dispatch);
      }
      if (!verdict.dispatch || !isEnabled(control)) return;
      // The view is taken at the release, because it may change before the timer runs and the
      // action belongs to the state the user saw. The timer lets the current event finish first.
      const view = getView();
      setTimeout(() => runAction(descriptor, view), 0);
    },
    handlePointerCancel(event: PointerSample): void {
      // A cancelled pointer must leave no noted press, whichever tracker takes the event.
      deduper.clearPointer(event.pointerId);
      if (!resize.handlePointerCancel(event)) drag.handlePointerCancel(event);
    },
    handleLostPointerCapture(): void {
      resize.handleLostPointerCapture();
      drag.handleLostPointerCapture();
    },
    handleKeyboardClick(event: Pick<MouseEvent, "detail" | "target" | "preventDefault">): void {
      const control = findControl(event.target);
      if (!control) return;
      const { descriptor } = control;
      const verdict = deduper.resolveClick(event.detail, descriptor, performance.now());
      // Clicks with a count were already handled as pointer releases, so they are dropped here
      // without a report.
      if (event.detail !== 0) return;
      event.preventDefault();
      // A repeat from the keyboard within the window is reported as suppressed; a new one runs at
      // once with the current view.
      if (verdict.duplicate) reportInput("duplicate-action-suppressed", descriptor.type, true);
      else if (isEnabled(control)) runAction(descriptor, getView());
    },
    handleContextMenu: () => hideIdleHint(),
    // Either gesture keeps the rail open, since collapsing it would change the pill under a held
    // pointer.
    mayIdleRailCollapse: () => resize.handleIdleRailMouseLeave() && drag.handleIdleRailMouseLeave(),

    /** Ends a gesture whose release never reaches the pill. */
    watchWindow(): () => void {
      // One controller removes the three listeners together.
      const listening = new AbortController();
      const { signal } = listening;
      addEventListener("blur", () => endAll("window-blur"), { signal });
      addEventListener("pointerup", (e) => endAll("window-pointer-up", e.pointerId), { signal });
      // The pointer id goes along, so the end of another pointer does not stop the gesture in
      // progress.
      addEventListener("pointercancel", (e) => endAll("window-pointer-cancel", e.pointerId), {
        signal,
      });
      // Listening stops before the trackers are disposed of. A drag that is still running then
      // reports its end to the bridge, or the other side would go on waiting for it.
      return () => {
        listening.abort();
        resize.dispose();
        drag.dispose();
      };
    },
  };
}
