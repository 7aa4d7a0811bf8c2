/*
 * Runs the drag and resize trackers through whole gestures and compares the ordered log of what
 * they told the page bridge and their callbacks. The bridge is replaced by a recorder, and fake
 * timers control the delay after a resize. The last group checks how measured boxes become one
 * region inside the window.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { Size } from "../../src/shared/overlay/overlay-geometry.ts";
import { createOverlayDragTracker } from "./drag-tracker.ts";
import { mergeOverlayInteractionRects } from "./interaction-region.ts";
import type { PointerSample } from "./pointer-hold.ts";
import { createOverlayResizeTracker, getResizeBasisWidth } from "./resize-tracker.ts";

/**
 * Bridge calls and callbacks share this log, so the tests can check the order between them. Some
 * tests empty it midway to look at the later calls alone.
 */
let calls: unknown[][] = [];
const target = new EventTarget();

/**
 * Describes the primary button held down by default; passing 0 for the buttons gives a hover or a
 * release.
 */
function pointer(screenX: number, screenY = 0, buttons = 1): PointerSample {
  return { pointerId: 1, button: 0, buttons, screenX, screenY, target, preventDefault: () => {} };
}

beforeEach(() => {
  calls = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      calls.push([name, ...args]);
  // Answers any property name with a recorder, so a bridge method needs no stub of its own.
  vi.stubGlobal("api", new Proxy({}, { get: (_, name) => note(String(name)) }));
  vi.useFakeTimers();
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/**
 * Recovery reports carry no reason, so the field is left out instead of being set to undefined.
 */
const health = (event: string, reason?: string) => [
  "overlayInputHealth",
  { event, mode: "transcription", ...(reason ? { reason } : {}), success: true },
];

describe("drag", () => {
  const startDragTracker = () =>
    createOverlayDragTracker({
      isDragTarget: (touched) => touched === target,
      getWindowPosition: () => ({ x: 500, y: 900 }),
      capturePointer: () => true,
      forgetPress: (pointerId) => calls.push(["forgetPress", pointerId]),
      setDragging: (dragging) => calls.push(["dragging", dragging]),
      getMode: () => "transcription",
    });

  it("leaves a press that hardly moves to the control under it", () => {
    const drag = startDragTracker();
    expect(drag.handlePointerDown(pointer(100, 100))).toBe(true);
    expect(drag.handlePointerMove(pointer(104, 100))).toBe(true);
    // The release returns false because no drag ran, which leaves it free to count as a press.
    expect(drag.handlePointerUp(pointer(104, 100, 0))).toBe(false);
    expect(calls).toEqual([]);
  });

  it("moves the window with the pointer and ends once", () => {
    const drag = startDragTracker();
    drag.handlePointerDown(pointer(100, 100));
    // The pointer goes 30 right and 10 up, well past the threshold, so the window goes from 500,
    // 900 to 530, 890.
    drag.handlePointerMove(pointer(130, 90));
    expect(drag.handleIdleRailMouseLeave()).toBe(false);
    expect(drag.handlePointerUp(pointer(130, 90, 0))).toBe(true);
    // The same release can also arrive through the window, and a blur may follow. Neither may add
    // a second end to the log.
    drag.handleWindowEnd("window-pointer-up", 1);
    drag.handleWindowEnd("window-blur");
    expect(calls).toEqual([
      ["forgetPress", 1],
      ["dragging", true],
      ["overlayDragStart"],
      ["overlaySetPosition", 530, 890],
      ["dragging", false],
      ["overlayDragEnd"],
      health("drag-completed", "pointer-up"),
    ]);
  });

  it("starts from the last hovered point when the press got lost", () => {
    const drag = startDragTracker();
    // A hover without the button arms the tracker and stores 100 as the start. The next move is
    // held and 6 px away, so it begins the drag without a press and puts the window at 506.
    drag.handlePointerMove(pointer(100, 100, 0));
    drag.handlePointerMove(pointer(106, 100));
    drag.handlePointerMove(pointer(107, 100, 0));
    expect(calls).toContainEqual(health("drag-missing-down-recovered"));
    expect(calls).toContainEqual(["overlaySetPosition", 506, 900]);
    expect(calls.at(-1)).toEqual(health("drag-completed", "button-released"));
  });

  it("forgets a press whose release got lost, or the next click would drag", () => {
    const drag = startDragTracker();
    drag.handlePointerDown(pointer(100));
    // The button is up and the pointer is off the drag target, so the press is dropped and nothing
    // is armed. The 40 px move after it finds no gesture to continue.
    drag.handlePointerMove({ ...pointer(100, 0, 0), target: null });
    expect(drag.handlePointerMove({ ...pointer(140), target: null })).toBe(false);
    expect(calls).toEqual([]);
  });

  it("does not start again after the window lost the focus in mid-drag", () => {
    const drag = startDragTracker();
    drag.handlePointerDown(pointer(100));
    drag.handlePointerMove(pointer(120));
    drag.handleWindowEnd("window-blur");
    calls = [];
    // The button is still down, but the blur cleared the press, so this move is not claimed.
    expect(drag.handlePointerMove(pointer(160))).toBe(false);
    expect(calls).toEqual([]);
  });
});

describe("resize", () => {
  function startResizeTracker(confirmed: Size) {
    return createOverlayResizeTracker({
      isResizeHandle: () => true,
      readConfiguredSize: () => confirmed,
      getBasisWidth: () => getResizeBasisWidth("transcription", true),
      capturePointer: () => true,
      setResizing: (resizing) => calls.push(["resizing", resizing]),
      getMode: () => "transcription",
    });
  }

  it("scales by the horizontal movement and stays expanded a moment longer", () => {
    const resize = startResizeTracker({ width: 78, height: 28 });
    resize.handlePointerDown(pointer(100));
    // Moving 62 px to the right scales by 1.5, from 78 by 28 to 117 by 42. The next move changes
    // only the vertical position and adds no entry to the log.
    resize.handlePointerMove(pointer(162, 40));
    resize.handlePointerMove(pointer(162, 80));
    // Far movements stop at the limits, 218 by 78 at the top and 78 by 28 at the bottom.
    resize.handlePointerMove(pointer(9000));
    resize.handlePointerMove(pointer(-9000));
    expect(calls).toEqual([
      ["resizing", true],
      ["overlaySetSize", { width: 117, height: 42 }],
      ["overlaySetSize", { width: 218, height: 78 }],
      ["overlaySetSize", { width: 78, height: 28 }],
    ]);
    calls = [];
    expect(resize.handlePointerUp(pointer(-9000, 0, 0))).toBe(true);
    expect(calls).toEqual([
      ["overlayResizeEnd", { width: 78, height: 28 }],
      health("resize-completed", "pointer-up"),
    ]);
    // The size is sent at release, but the expanded state lasts 300 ms: nothing at 299, the end
    // one step later.
    vi.advanceTimersByTime(299);
    expect(calls).toHaveLength(2);
    vi.advanceTimersByTime(1);
    expect(calls.at(-1)).toEqual(["resizing", false]);
  });

  it("makes up for a lost press and ends without the button", () => {
    const resize = startResizeTracker({ width: 78, height: 28 });
    resize.handlePointerMove(pointer(100, 0, 0));
    resize.handlePointerMove(pointer(162));
    // The move without the button ends the resize and confirms the last size that was reached.
    resize.handlePointerMove(pointer(162, 0, 0));
    expect(calls).toContainEqual(health("resize-missing-down-recovered"));
    expect(calls).toContainEqual(["overlayResizeEnd", { width: 117, height: 42 }]);
    expect(calls).toContainEqual(health("resize-completed", "button-released"));
  });
});

describe("mergeOverlayInteractionRects", () => {
  const window = { width: 194, height: 47 };
  // Edges are rounded outwards: 58.5 goes down to 58 and the right edge of 135.5 up to 136, which
  // gives a width of 78. Boxes are also cut to the window, so one from -4 to 296 becomes 0 to 194.
  const pill = { x: 58.5, y: 19, width: 77, height: 28 };
  it.each([
    ["the pill", [pill], { x: 58, y: 19, width: 78, height: 28 }],
    [
      "pill and switcher",
      [pill, { x: 71.7, y: 1.5, width: 52.1, height: 18 }],
      { x: 58, y: 1, width: 78, height: 46 },
    ],
    [
      "a box that sticks out",
      [{ x: -4, y: 30, width: 300, height: 90 }],
      { x: 0, y: 30, width: 194, height: 17 },
    ],
    ["a box outside", [{ x: 200, y: 0, width: 9, height: 9 }], null],
    ["an empty box", [{ ...pill, width: 0 }], null],
    ["an unmeasurable box", [{ ...pill, x: Number.NaN }], null],
  ])("%s", (_, rects, region) => {
    expect(mergeOverlayInteractionRects(rects, window)).toEqual(region);
  });
});
