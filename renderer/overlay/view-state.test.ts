/*
 * Checks how payloads become view states and what is derived from these: the status line, the view
 * held while fading out, and the switcher's mode. The cases go through `build`, so the later
 * groups also depend on `buildOverlayViewState` being right.
 */
import { describe, expect, it } from "vitest";
import type { OverlayPayload } from "../../src/shared/overlay/overlay-payload.ts";
import {
  buildOverlayViewState,
  getHeldView,
  getStatusLine,
  getSwitcherMode,
  INITIAL_OVERLAY_VIEW,
} from "./view-state.ts";

/**
 * The cast lets a test pass plain strings and partial details. Sequence 7 is fixed here so that a
 * number taken from another view stands out.
 */
const build = (phase: string, mode: string, overlay: object | null = null, text = "") =>
  buildOverlayViewState({
    generation: 2,
    sequence: 7,
    phase,
    mode,
    text,
    overlay,
  } as OverlayPayload);

describe("buildOverlayViewState", () => {
  // Spreading the initial view makes this fail as well when a default there and the one for a
  // missing detail drift apart.
  it("reads what is missing from a recording as its default", () => {
    expect(build("recording", "copilot", {}, "Recording...")).toEqual({
      ...INITIAL_OVERLAY_VIEW,
      generation: 2,
      sequence: 7,
      phase: "recording",
      mode: "copilot",
      active: true,
      statusText: "Recording...",
    });
  });

  it("never latches while processing, and shows a timer only in meetings", () => {
    // The same details go into both phases, so the differences come from phase and mode alone.
    const details = { latched: true, meetingTimerText: "01:00" };
    expect(build("processing", "transcription", details)).toMatchObject({
      latched: false,
      cancelable: true,
      disabled: true,
      meetingTimerText: "",
    });
    expect(build("recording", "meeting", details)).toMatchObject({ meetingTimerText: "01:00" });
  });
});

// `text` is empty here, so without a `statusText` the line falls back on the phase.
describe("getStatusLine", () => {
  it.each([
    ["starting", {}, "Starting..."],
    ["processing", {}, "Processing..."],
    ["processing", { statusText: "Pasting..." }, "Pasting..."],
  ])("of %s with %o", (phase, details, line) => {
    expect(getStatusLine(build(phase, "transcription", details))).toBe(line);
  });
});

describe("getHeldView", () => {
  // Sequence 9 differs from the 7 of `build`, which shows whose number the held view takes.
  const hidden = { ...INITIAL_OVERLAY_VIEW, generation: 2, sequence: 9 };

  it("fades out with the last status, numbered like the hidden view", () => {
    const processing = build("processing", "transcription", { statusText: "Pasting..." });
    const held = getHeldView(processing, false, hidden);
    expect(held).toEqual({ ...processing, active: false, disabled: true, sequence: 9 });
    // The held view is already inactive, so here it is `isHeld` that keeps it for another hidden
    // payload.
    expect(held && getHeldView(held, true, { ...hidden, sequence: 10 })).toMatchObject({
      statusText: "Pasting...",
      sequence: 10,
    });
  });

  // The first case fails on the drawn phase, the second on the next one: a status was showing, but
  // what follows is not hidden.
  it("lets a cancelled recording collapse, and every other view show at once", () => {
    expect(getHeldView(build("recording", "transcription"), false, hidden)).toBeNull();
    expect(getHeldView(build("processing", "copilot"), false, build("idle", "none"))).toBeNull();
  });
});

// A mode comes back only for a latched recording in transcription or copilot; each null row breaks
// one of these conditions, and the last one the phase.
describe("getSwitcherMode", () => {
  it.each([
    ["recording", "transcription", true, "transcription"],
    ["recording", "copilot", true, "copilot"],
    ["recording", "copilot", false, null],
    ["recording", "meeting", true, null],
    ["starting", "transcription", true, null],
  ])("while %s in %s, latched %s: %s", (phase, mode, latched, expected) => {
    expect(getSwitcherMode(build(phase, mode, { latched }))).toBe(expected);
  });
});
