import { describe, expect, it } from "vitest";
import {
  FOLLOWING,
  followAfterScroll,
  followAfterText,
  followAfterWheel,
} from "./follow-scroll.ts";
import { isProvisional, normalizeOverlayPreviewState } from "./preview-view-state.ts";

const readingBack = { following: false, hasNewText: false };
const readingBackNewText = { following: false, hasNewText: true };
const fromEnd = (distance: number) => ({
  scrollHeight: 200,
  clientHeight: 57,
  scrollTop: 143 - distance,
});

describe("following the newest words", () => {
  it("stops 13 px from the end and comes back at 12", () => {
    expect(followAfterScroll(FOLLOWING, fromEnd(13))).toEqual(readingBack);
    expect(followAfterScroll(readingBackNewText, fromEnd(12))).toEqual(FOLLOWING);
  });

  it("stops at the first turn upwards, but not when everything is in view", () => {
    expect(followAfterWheel(FOLLOWING, fromEnd(0), -1)).toEqual(readingBack);
    expect(followAfterWheel(readingBackNewText, fromEnd(40), 1)).toEqual(readingBackNewText);
    const short = { scrollHeight: 57, clientHeight: 57, scrollTop: 0 };
    expect(followAfterWheel(FOLLOWING, short, -1)).toEqual(FOLLOWING);
  });

  const drawn = { sessionSequence: 1, text: "one", visible: true };
  it.each([
    ["the same words", drawn, readingBack],
    ["more words", { ...drawn, text: "one two" }, readingBackNewText],
    ["another recording", { ...drawn, text: "new", sessionSequence: 2 }, FOLLOWING],
    ["a hidden card", { ...drawn, visible: false }, FOLLOWING],
  ])("while the user reads back, %s", (_, next, expected) => {
    expect(followAfterText(readingBack, drawn, next)).toEqual(expected);
  });
});

describe("normalizeOverlayPreviewState", () => {
  const shown = { visible: true, text: " hello ", mode: "transcription", phase: "processing" };

  it("draws any payload", () => {
    const initial = normalizeOverlayPreviewState(null);
    expect(initial).toMatchObject({ visible: false, size: { width: 312, height: 57 }, css: {} });
    expect(
      normalizeOverlayPreviewState({
        ...shown,
        presentationMode: "off",
        size: { width: 0, height: 80.4 },
        css: { "--overlay-gap": "2px", "--other": "1", "--overlay-scale": 1 },
      }),
    ).toEqual({
      ...initial,
      ...shown,
      text: "hello",
      size: { width: 312, height: 80 },
      css: { "--overlay-gap": "2px" },
    });
  });

  it.each([{ text: "  " }, { mode: "meeting" }, { visible: 1 }])(
    "stays hidden with %o",
    (field) => {
      expect(normalizeOverlayPreviewState({ ...shown, ...field }).visible).toBe(false);
    },
  );

  it("is provisional only until the final transcript", () => {
    const isStillOpen = (fields: object) =>
      isProvisional(normalizeOverlayPreviewState({ ...shown, ...fields }));
    expect(isStillOpen({})).toBe(true);
    expect(isStillOpen({ transcriptFinal: true })).toBe(false);
    expect(isStillOpen({ phase: "recording" })).toBe(false);
  });
});
