import { describe, expect, it } from "vitest";
import { normalizeOverlayConfig } from "./overlay-config.ts";
import {
  createOverlayGeometry,
  getOverlayPreviewBounds,
  getOverlayPreviewWidthForMode,
  normalizeOverlaySize,
} from "./overlay-geometry.ts";

const size = (width: number, height: number) => ({ width, height });

it.each([
  [{}, size(78, 28)],
  [size(10, 10), size(78, 28)],
  [{ width: 100 }, size(78, 28)],
  [size(100, 28), size(100, 36)],
  [size(1000, 1000), size(218, 78)],
  // A size may grow by a pixel when it is read again; both sides do the same.
  [size(80, 28), size(80, 29)],
  [size(80, 29), size(81, 29)],
])("fits the size %j to the pill's shape", (requested, fitted) => {
  expect(normalizeOverlaySize(requested)).toEqual(fitted);
});

it.each([
  [size(78, 28), 1, size(194, 28), size(36, 8), size(312, 57), "1.70", "9px", "14px"],
  [size(117, 42), 1.5, size(291, 42), size(54, 12), size(468, 86), "2.55", "14px", "21px"],
  [size(218, 78), 218 / 78, size(542, 78), size(101, 22), size(872, 159), "4.75", "25px", "39px"],
])(
  "draws everything at the scale of %j",
  (pill, scale, window, line, preview, stroke, font, radius) => {
    const geometry = createOverlayGeometry(pill);
    expect(geometry).toMatchObject({
      scale,
      windowWithoutPreview: window,
      idleLine: line,
      livePreview: preview,
    });
    expect(geometry.css).toMatchObject({
      "--overlay-scale": String(scale),
      "--overlay-icon-stroke-width": stroke,
      "--overlay-status-font-size": font,
      "--overlay-effective-radius": radius,
    });
    expect(Object.keys(geometry.css)).toHaveLength(58);
  },
);

it("limits the preview's width to the largest scale", () => {
  expect(getOverlayPreviewWidthForMode("wide", 2)).toBe(960);
  expect(getOverlayPreviewWidthForMode("standard", 5)).toBe(874);
});

describe("the live preview", () => {
  const workArea = { x: 0, y: 0, width: 1920, height: 1040 };
  const pads = { gap: 1, edgePaddingX: 4, edgePaddingY: 1 };

  it.each([
    ["compact", 900, 1000, 57],
    ["full", 40, 1000, 57],
    ["full", 130.2, 1000, 131],
    ["full", 900, 1000, 520],
    ["full", 900, 300, 298],
  ] as const)(
    "in %s mode with %d px of text above %d is %d high",
    (mode, text, anchorTop, height) => {
      const bounds = getOverlayPreviewBounds({
        ...pads,
        baseSize: size(312, 57),
        presentationMode: mode,
        measuredContentHeight: text,
        workArea,
        anchorCenterX: 900,
        anchorTop,
        anchorBottom: anchorTop + 28,
      });
      expect(bounds).toEqual({ x: 744, y: anchorTop - height - 1, ...size(312, height) });
    },
  );

  it.each([
    ["at the right edge", workArea, 1811, 1000, 312, { x: 1604, y: 942, width: 312, height: 57 }],
    ["at the top", workArea, 900, 20, 312, { x: 744, y: 49, width: 312, height: 57 }],
    [
      "on a narrow display to the left",
      { x: -1280, y: 0, width: 600, height: 800 },
      -1000,
      700,
      640,
      { x: -1276, y: 642, width: 592, height: 57 },
    ],
  ])("stays inside the work area %s", (_name, area, anchorCenterX, anchorTop, width, bounds) => {
    const anchorBottom = anchorTop + 28;
    const place = { ...pads, workArea: area, anchorCenterX, anchorTop, anchorBottom };
    const text = { presentationMode: "compact", measuredContentHeight: 0 } as const;
    const baseSize = size(width, 57);
    expect(getOverlayPreviewBounds({ ...place, ...text, baseSize })).toEqual(bounds);
  });
});

it("reads overlay settings of any shape", () => {
  const defaults = normalizeOverlayConfig({});
  expect(defaults).toEqual({
    size: size(78, 28),
    opacity: 1,
    excludeFromCapture: false,
    idleQuickLineEnabled: true,
    idleQuickLineSnoozedUntilMs: 0,
    liveTranscriptPreviewMode: "compact",
    liveTranscriptPreviewWidth: "standard",
    positionMode: "fixed",
  });
  const odd = {
    opacity: "much",
    excludeFromCapture: "true",
    idleQuickLineEnabled: "false",
    idleQuickLineSnoozedUntilMs: -5,
    liveTranscriptPreviewMode: "FULL",
    positionMode: "cursor",
    size: null,
    forgotten: 1,
  };
  expect(normalizeOverlayConfig(odd)).toEqual(defaults);
  expect(normalizeOverlayConfig({ opacity: 0 }).opacity).toBe(0.1);
});
