import { describe, expect, it } from "vitest";
import {
  FOLLOWING,
  followAfterScroll,
  followAfterText,
  followAfterWheel,
} from "./follow-scroll.ts";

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
