/*
 * Turns a drag of the pill's corner handle into new overlay sizes. A press on the handle starts
 * the gesture, or a move that shows the button already down; each later move derives a size from
 * the distance since the start and sends it over the bridge. Whichever end signal comes first
 * sends the final size, and later ones find `running` false and do nothing. The start values are
 * read once per gesture, so rounding does not add up from move to move.
 */
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import {
  BASE_OVERLAY_GEOMETRY,
  createOverlaySizeForScale,
  getOverlayScaleForSize,
  normalizeOverlaySize,
  type Size,
} from "../../src/shared/overlay/overlay-geometry.ts";
import {
  createPointerHold,
  type GestureEndReason,
  isPrimaryHeld,
  type PointerSample,
} from "./pointer-hold.ts";

/** So that the pill does not collapse under the pointer the moment the button is released. */
const SETTLE_MS = 300;

interface ResizeTrackerOptions {
  isResizeHandle: (target: EventTarget | null) => boolean;
  /** The size that the controller confirmed last. */
  readConfiguredSize: () => Size;
  /** The width at scale 1 of the pill as it is drawn. */
  getBasisWidth: () => number;
  capturePointer: (pointerId: number) => boolean;
  setResizing: (resizing: boolean) => void;
  getMode: () => string;
}

/**
 * The idle line is measured as compact even when `isWide` is set; an undefined or unlisted mode
 * counts as transcription.
 */
export function getResizeBasisWidth(mode: string | undefined, isWide: boolean): number {
  const base = BASE_OVERLAY_GEOMETRY;
  if (mode === "copilot") return (isWide ? base.expandedCopilot : base.compactCopilot).width;
  if (mode === "meeting") return (isWide ? base.expandedMeeting : base.compactMeeting).width;
  return isWide && mode !== "idle-line"
    ? base.expandedTranscription.width
    : base.compactTranscription.width;
}

/** A growing pill never ends smaller than what the controller has confirmed, nor the reverse. */
function getFinalSize(start: Size, current: Size, confirmed: Size): Size {
  // Started at 200 and now at 260, a confirmed 270 gives 270; shrunk to 150, a confirmed 160 gives
  // 150. An unchanged width counts as growing.
  const pick = current.width >= start.width ? Math.max : Math.min;
  return normalizeOverlaySize({
    width: pick(current.width, confirmed.width),
    height: pick(current.height, confirmed.height),
  });
}

/** Scales the pill by its corner handle; only the horizontal movement counts. */
export function createOverlayResizeTracker({
  isResizeHandle,
  readConfiguredSize,
  getBasisWidth,
  capturePointer,
  setResizing,
  getMode,
}: ResizeTrackerOptions) {
  const hold = createPointerHold(capturePointer);
  let running = false;
  // True when the last move without the button was over the handle; `armedX` keeps where that was.
  let armed = false;
  let armedX = 0;
  let startX = 0;
  let startSize: Size = { ...BASE_OVERLAY_GEOMETRY.compactTranscription };
  let currentSize = startSize;
  let basisWidth = startSize.width;
  let startVisibleWidth = startSize.width;
  let settleTimer: ReturnType<typeof setTimeout> | undefined;

  function begin(pointerId: number, screenX: number): void {
    // Without this, the timer of a resize that ended less than `SETTLE_MS` ago would switch the
    // resizing state off in the middle of this one.
    clearTimeout(settleTimer);
    // If the window's blur ends the gesture while the button is still down, the next move must not
    // start another; that takes a new hover or press.
    armed = false;
    startX = screenX;
    startSize = readConfiguredSize();
    currentSize = startSize;
    basisWidth = getBasisWidth();
    startVisibleWidth = basisWidth * getOverlayScaleForSize(startSize);
    running = true;
    setResizing(true);
    hold.take(pointerId);
  }

  function update(event: PointerSample): void {
    event.preventDefault();
    // With a basis of 200 at scale 1.5 the pill starts 300 wide; 40 to the right makes 340, so the
    // scale becomes 1.7.
    const visibleWidth = startVisibleWidth + event.screenX - startX;
    const size = createOverlaySizeForScale(visibleWidth / basisWidth);
    // A move that leads to the same size, such as a vertical one, sends nothing.
    if (size.width === currentSize.width && size.height === currentSize.height) return;
    currentSize = size;
    bridge().overlaySetSize(size);
  }

  function finish(reason: GestureEndReason): boolean {
    if (!running) return false;
    running = false;
    hold.release();
    currentSize = getFinalSize(startSize, currentSize, readConfiguredSize());
    bridge().overlayResizeEnd(currentSize);
    bridge().overlayInputHealth({
      event: "resize-completed",
      mode: getMode(),
      reason,
      success: true,
    });
    settleTimer = setTimeout(() => setResizing(false), SETTLE_MS);
    return true;
  }

  // Another pointer's release cannot end the gesture. With none held this passes, and `finish`
  // then returns false by itself.
  const finishFor = (event: PointerSample, reason: GestureEndReason): boolean =>
    !hold.isForeign(event.pointerId) && finish(reason);

  return {
    handlePointerDown(event: PointerSample): boolean {
      if (event.button !== 0 || !isResizeHandle(event.target)) return false;
      event.preventDefault();
      begin(event.pointerId, event.screenX);
      return true;
    },
    handlePointerMove(event: PointerSample): boolean {
      hold.recapture(event.pointerId);
      const held = isPrimaryHeld(event);
      if (running && !held) return finish("button-released");
      // Arming needs a move with the button up, so a press that began elsewhere and is dragged
      // onto the handle starts no resize.
      if (!running && !held) {
        armed = isResizeHandle(event.target);
        if (armed) armedX = event.screenX;
      }
      if (!running) {
        if (!held || !armed) return false;
        // The press never reached the page, so the resize starts where the pointer rested.
        begin(event.pointerId, armedX);
        bridge().overlayInputHealth({
          event: "resize-missing-down-recovered",
          mode: getMode(),
          success: true,
        });
      }
      update(event);
      return true;
    },
    handlePointerUp: (event: PointerSample) => finishFor(event, "pointer-up"),
    handlePointerCancel: (event: PointerSample) => finishFor(event, "pointer-cancel"),
    handleLostPointerCapture(): void {
      if (running) hold.noteCaptureLost();
    },
    handleWindowEnd(reason: GestureEndReason, pointerId?: number): void {
      // Without an id the signal ends the gesture whichever pointer holds it.
      if (pointerId === undefined || hold.isHeld(pointerId)) finish(reason);
    },
    /** Whether the idle rail may collapse when the pointer leaves it. */
    handleIdleRailMouseLeave: () => !running,
    // Drops a running gesture without sending a final size; a release that comes later finds
    // `running` false.
    dispose(): void {
      clearTimeout(settleTimer);
      running = false;
    },
  };
}
