import { describe, expect, it } from "vitest";
import {
  buildOverlayViewState,
  getHeldView,
  getStatusLine,
  getSwitcherMode,
  INITIAL_OVERLAY_VIEW,
} from "./view-state.ts";

const build = (phase: string, mode: string, overlay: object | null = null, text = "") =>
  buildOverlayViewState({ generation: 2, sequence: 7, phase, mode, text, overlay });

describe("buildOverlayViewState", () => {
  it.each([
    ["no record", "recording", INITIAL_OVERLAY_VIEW],
    ["a list", [], INITIAL_OVERLAY_VIEW],
    [
      "a phase without its mode",
      { phase: "recording", mode: "none", generation: 2, sequence: 7 },
      { ...INITIAL_OVERLAY_VIEW, generation: 2, sequence: 7 },
    ],
    [
      "a toast without its record",
      { phase: "toast", mode: "none", generation: 2, sequence: 7 },
      { ...INITIAL_OVERLAY_VIEW, generation: 2, sequence: 7, phase: "toast" },
    ],
  ])("draws nothing of %s", (_, payload, view) => {
    expect(buildOverlayViewState(payload)).toEqual(view);
  });

  it("reads what is missing from a recording as its default", () => {
    expect(build("recording", "copilot", { latched: "yes" }, " Recording... ")).toEqual({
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
    const details = { latched: true, meetingTimerText: "01:00" };
    expect(build("processing", "transcription", details)).toMatchObject({
      latched: false,
      disabled: true,
      meetingTimerText: "",
    });
    expect(build("recording", "meeting", details)).toMatchObject({ meetingTimerText: "01:00" });
  });

  it("makes a toast drawable whatever its fields hold", () => {
    const { toast } = build("toast", "none", {
      toast: {
        title: 4,
        variant: "loud",
        destination: { kind: "web", section: "x" },
        action: { kind: "retry", label: " ", requestId: " r1 " },
        timing: { durationMs: 0, remainingMs: -3, paused: 1, updatedAtMs: 1000.4 },
      },
    });
    expect(toast).toEqual({
      title: "",
      message: "",
      variant: "info",
      destination: null,
      action: { kind: "retry", label: "Retry", requestId: "r1" },
      diagnosticText: "",
      timing: { durationMs: 1, remainingMs: 0, paused: false, updatedAtMs: 1000 },
    });
  });
});

describe("getStatusLine", () => {
  it.each([
    ["starting", {}, "Starting..."],
    ["processing", {}, "Processing..."],
    ["processing", { statusText: " Pasting... " }, "Pasting..."],
  ])("of %s with %o", (phase, details, line) => {
    expect(getStatusLine(build(phase, "transcription", details))).toBe(line);
  });
});

describe("getHeldView", () => {
  const hidden = { ...INITIAL_OVERLAY_VIEW, generation: 2, sequence: 9 };

  it("fades out with the last status, numbered like the hidden view", () => {
    const processing = build("processing", "transcription", { statusText: "Pasting..." });
    const held = getHeldView(processing, false, hidden);
    expect(held).toEqual({ ...processing, active: false, disabled: true, sequence: 9 });
    expect(held && getHeldView(held, true, { ...hidden, sequence: 10 })).toMatchObject({
      statusText: "Pasting...",
      sequence: 10,
    });
  });

  it("lets a cancelled recording collapse, and every other view show at once", () => {
    expect(getHeldView(build("recording", "transcription"), false, hidden)).toBeNull();
    expect(getHeldView(build("processing", "copilot"), false, build("idle", "none"))).toBeNull();
  });
});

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
