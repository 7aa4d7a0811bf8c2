/*
 * Turns pointer events into window moves, with a threshold that keeps a plain press from becoming
 * a drag. A press or a hover stores the starting points, later moves are judged by one decision
 * function, and the drag ends on release, cancel, or an end reported by the window. The handlers
 * return booleans so that the caller knows whether the event has been used up. The pointer hold
 * does the capturing and tells which pointer belongs to the gesture.
 */
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import {
  createPointerHold,
  type GestureEndReason,
  isPrimaryHeld,
  type PointerSample,
} from "./pointer-hold.ts";

/**
 * Moving 4 px still leaves a press to its control; 5 px starts the drag.
 */
const DRAG_THRESHOLD_PX = 5;

interface Point {
  x: number;
  y: number;
}

interface DragTrackerOptions {
  isDragTarget: (target: EventTarget | null) => boolean;
  getWindowPosition: () => Point;
  capturePointer: (pointerId: number) => boolean;
  /** The release that ends a drag must not press the control under it. */
  forgetPress: (pointerId: number) => void;
  setDragging: (dragging: boolean) => void;
  getMode: () => string;
}

type Decision = "move" | "finish" | "wait" | "start" | "recover" | "idle";

interface DragMoment {
  running: boolean;
  held: boolean;
  distance: number;
  pending: boolean;
  armed: boolean;
}

function decideDrag({ running, held, distance, pending, armed }: DragMoment): Decision {
  // A running drag ignores the threshold, so the window can follow the pointer back to where it
  // began.
  if (running) return held ? "move" : "finish";
  if (!held) return "idle";
  if (distance < DRAG_THRESHOLD_PX) return "wait";
  if (pending) return "start";
  return armed ? "recover" : "idle";
}

/** Moves the window under the pointer. */
export function createOverlayDragTracker({
  isDragTarget,
  getWindowPosition,
  capturePointer,
  forgetPress,
  setDragging,
  getMode,
}: DragTrackerOptions) {
  const hold = createPointerHold(capturePointer);
  let running = false;
  // A press was seen on a drag target, but the pointer has not yet travelled far enough.
  let pending = false;
  // The pointer rests on a drag target: if its press gets lost, the next move makes up for it.
  let armed = false;
  let start: Point = { x: 0, y: 0 };
  let windowStart: Point = { x: 0, y: 0 };

  // Both points must be taken at the same moment, since later positions are the window start plus
  // the pointer's distance from its own start.
  function markStart(event: PointerSample): void {
    start = { x: event.screenX, y: event.screenY };
    windowStart = getWindowPosition();
  }

  function begin(event: PointerSample, isRecovery: boolean): void {
    running = true;
    pending = false;
    forgetPress(event.pointerId);
    hold.take(event.pointerId);
    setDragging(true);
    bridge().overlayDragStart();
    if (isRecovery) {
      bridge().overlayInputHealth({
        event: "drag-missing-down-recovered",
        mode: getMode(),
        success: true,
      });
    }
  }

  // Clears the state even when no drag ran, but reports an end only for a running one. A second
  // call therefore sends nothing and returns false.
  function finish(reason: GestureEndReason): boolean {
    const wasRunning = running;
    running = false;
    armed = false;
    pending = false;
    hold.release();
    if (!wasRunning) return false;
    setDragging(false);
    bridge().overlayDragEnd();
    bridge().overlayInputHealth({
      event: "drag-completed",
      mode: getMode(),
      reason,
      success: true,
    });
    return true;
  }

  // Counts from the start of the gesture, not from the previous move, so rounding or skipped
  // events do not add up. With the window at 500 and a pointer going from 100 to 130, x becomes
  // 530.
  function move(event: PointerSample): void {
    event.preventDefault();
    bridge().overlaySetPosition(
      windowStart.x + event.screenX - start.x,
      windowStart.y + event.screenY - start.y,
    );
  }

  const finishFor = (event: PointerSample, reason: GestureEndReason): boolean =>
    !hold.isForeign(event.pointerId) && finish(reason);

  return {
    handlePointerDown(event: PointerSample): boolean {
      if (event.button !== 0 || !isDragTarget(event.target)) return false;
      armed = false;
      pending = true;
      markStart(event);
      hold.take(event.pointerId);
      event.preventDefault();
      return true;
    },
    handlePointerMove(event: PointerSample): boolean {
      hold.recapture(event.pointerId);
      const held = isPrimaryHeld(event);
      const distance = Math.hypot(event.screenX - start.x, event.screenY - start.y);
      const decision = decideDrag({ running, held, distance, pending, armed });
      switch (decision) {
        case "idle":
          // With the button already down nothing gets armed, so a press that began elsewhere does
          // not turn into a drag.
          if (held) return false;
          // A move without the button means that the release was missed, so the old press must not
          // count any longer.
          pending = false;
          armed = isDragTarget(event.target);
          if (armed) markStart(event);
          return false;
        case "wait":
          return pending || armed;
        case "finish":
          return finish("button-released");
        case "start":
        case "recover":
          begin(event, decision === "recover");
      }
      // The move that starts the drag lands here too, so the window catches up with the threshold
      // distance at once.
      move(event);
      return true;
    },
    handlePointerUp: (event: PointerSample) => finishFor(event, "pointer-up"),
    handlePointerCancel: (event: PointerSample) => finishFor(event, "pointer-cancel"),
    handleLostPointerCapture(): void {
      if (pending || running) hold.noteCaptureLost();
    },
    handleWindowEnd(reason: GestureEndReason, pointerId?: number): void {
      // An end without a pointer, such as a lost focus, applies to whatever is going on; one with
      // a pointer must match the held one.
      if (pointerId === undefined || hold.isHeld(pointerId)) finish(reason);
    },
    /** Whether the idle rail may collapse when the pointer leaves it. */
    handleIdleRailMouseLeave: () => !pending && !running,
    dispose(): void {
      if (running) bridge().overlayDragEnd();
      running = false;
    },
  };
}
