import { expect, it } from "vitest";
import { createOverlayGeometry } from "../../shared/overlay/overlay-geometry.ts";
import { getOverlayDisplayLeaseAction } from "./overlay-state-policy.ts";
import {
  clampOverlayAnchorToWorkArea,
  getIdleOverlayHoverBounds,
  isPointInsideRect,
  normalizeOverlayInteractionRegion,
} from "./overlay-window-policy.ts";
import { getToastOverlaySize } from "./toasts/overlay-toast-layout.ts";
import { normalizeOverlayToastPayload } from "./toasts/overlay-toast-payload.ts";

it.each([
  ["fixed", true, "recording", true, "release"],
  ["fixed", false, "recording", true, "none"],
  ["cursor-display", true, "recording", false, "retain"],
  ["cursor-display", true, "idle", true, "retain"],
  ["cursor-display", true, "idle", false, "release"],
  ["cursor-display", false, "starting", false, "acquire"],
  ["cursor-display", false, "idle", true, "none"],
] as const)("%s, lease %s, %s, toast %s: %s", (positionMode, hasLease, phase, toast, action) => {
  const input = { positionMode, hasLease, phase, hasPendingToast: toast };
  expect(getOverlayDisplayLeaseAction(input)).toBe(action);
});

it.each([
  [
    { x: -10, y: 5, width: 50, height: 20 },
    { x: 0, y: 5, width: 40, height: 20 },
  ],
  [
    { x: 10.4, y: 0, width: 10.4, height: 900 },
    { x: 10, y: 0, width: 10, height: 47 },
  ],
  [{ x: 200, y: 5, width: 50, height: 20 }, null],
  [{ x: 0, y: 5, width: 0.4, height: 20 }, null],
])("clips the region %j to the window", (region, clipped) => {
  const window = { width: 194, height: 47 };
  const expected = clipped && { ...clipped, capturing: false };
  expect(normalizeOverlayInteractionRegion(region, window)).toEqual(expected);
});

it("opens the mini bar near its line and closes it only outside the open pill", () => {
  const input = {
    windowBounds: { x: 1000, y: 900, width: 194, height: 47 },
    geometry: createOverlayGeometry(),
  };
  const line = getIdleOverlayHoverBounds({ ...input, hovered: false });
  const pill = getIdleOverlayHoverBounds({ ...input, hovered: true });
  expect(line).toEqual({ x: 1071, y: 927, width: 52, height: 20 });
  const beside = { x: 1123, y: 930 };
  expect([line, pill].map((box) => isPointInsideRect(beside, box))).toEqual([false, true]);
});

it.each([
  ["half below the task bar", { x: 1700, y: 1000 }, 1920, { x: 1700, y: 1011 }],
  ["above the top edge, whose window has to fit", { x: 500, y: -30 }, 1920, { x: 500, y: 20 }],
  ["wider than the work area", { x: 1700, y: 500 }, 100, { x: 4, y: 519 }],
])("puts back a pill %s", (_name, corner, width, position) => {
  const clamped = clampOverlayAnchorToWorkArea(
    { width: 194, height: 28 },
    { ...corner, width: 194, height: 47 },
    { x: 0, y: 0, width, height: 1040 },
  );
  expect(clamped).toEqual(position);
});

it("makes a toast of any request that has a title", () => {
  expect(normalizeOverlayToastPayload({ title: "  ", message: "lost" })).toBeNull();
  const toast = normalizeOverlayToastPayload({
    title: " Saved ",
    variant: "loud",
    durationMs: "500",
    destination: { kind: " settings ", section: " app " },
    action: { kind: "retry", label: "  ", requestId: " " },
    diagnosticText: "x".repeat(5000),
  });
  expect(toast).toEqual({
    title: "Saved",
    message: "",
    variant: "info",
    durationMs: 1200,
    destination: { kind: "settings", section: "app" },
    action: { kind: "retry", label: "Retry" },
    diagnosticText: "x".repeat(4096),
    comesBackUntilRead: true,
  });
});

it("gives a toast one of three heights, and no width without end", () => {
  const sizeWith = (message: string) =>
    getToastOverlaySize(normalizeOverlayToastPayload({ title: "Title", message }));
  const sizes = ["", "Short.", "word ".repeat(30), "word ".repeat(300)].map(sizeWith);
  const heights = sizes.map(({ height }) => height);
  // The window grows with a line that has room on the screen.
  for (let length = 1; length < 50; length += 1) {
    expect(sizeWith("x".repeat(length)).height).toBe(heights[1]);
  }
  expect(heights[0]).toBeLessThan(heights[1] ?? 0);
  expect(heights[1]).toBeLessThan(heights[2] ?? 0);
  expect(sizes[3]).toEqual(sizes[2]);
});
