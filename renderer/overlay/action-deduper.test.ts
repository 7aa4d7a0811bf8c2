/*
 * Pins down when a press on an overlay control becomes an action. The first group feeds presses to
 * the deduper with times given by hand, so no clock is involved, and reads the verdicts. The
 * second group sends markup strings through the parser and asks whether the resulting descriptor
 * is enabled in a given context.
 */
import { describe, expect, it } from "vitest";
import { createOverlayActionDeduper } from "./action-deduper.ts";
import { isOverlayActionEnabled, parseOverlayActionDescriptor } from "./action-descriptor.ts";

const stop = { type: "stop" } as const;
const cancel = { type: "cancel" } as const;
const toCopilot = { type: "switch_mode", targetMode: "copilot" } as const;
const toDictation = { type: "switch_mode", targetMode: "transcription" } as const;

describe("createOverlayActionDeduper", () => {
  // The window includes its upper edge: a gap of 250 ms is still a duplicate, 251 ms is a new
  // press.
  it.each([
    [200, false],
    [250, false],
    [251, true],
  ])("lets a second press %i ms after the first through: %s", (gapMs, dispatch) => {
    const deduper = createOverlayActionDeduper();
    // The press at 1000 has nothing before it and must go through in every row; the table value
    // applies to the second press alone.
    for (const nowMs of [1000, 1000 + gapMs]) {
      deduper.notePointerDown(1, stop);
      const verdict = deduper.resolvePointerUp(1, stop, nowMs);
      expect(verdict.dispatch).toBe(nowMs === 1000 || dispatch);
    }
  });

  it("does nothing for a press that ends on another control", () => {
    const deduper = createOverlayActionDeduper();
    deduper.notePointerDown(1, stop);
    // A mismatch is not a duplicate as well: the verdict keeps the two reasons for refusing apart.
    expect(deduper.resolvePointerUp(1, cancel, 1000)).toMatchObject({
      dispatch: false,
      duplicate: false,
      pointerDownMismatch: true,
    });
  });

  it("makes up for a press that never reached the page", () => {
    const verdict = createOverlayActionDeduper().resolvePointerUp(1, stop, 1000);
    expect(verdict).toMatchObject({ dispatch: true, missingPointerDown: true });
  });

  it("counts a key press and a pointer press of one control together, two targets apart", () => {
    const deduper = createOverlayActionDeduper();
    // A detail of 0 marks a click from the keyboard. It stores the time under the key of type and
    // target, so the pointer release 100 ms later finds it.
    expect(deduper.resolveClick(0, toCopilot, 1000).dispatch).toBe(true);
    expect(deduper.resolvePointerUp(1, toCopilot, 1100).duplicate).toBe(true);
    expect(deduper.resolvePointerUp(1, toDictation, 1100).dispatch).toBe(true);
    // A click with a count is refused without storing a time, which is why the keyboard click 1 ms
    // later still goes through.
    expect(deduper.resolveClick(1, stop, 1100).dispatch).toBe(false);
    expect(deduper.resolveClick(0, stop, 1101).dispatch).toBe(true);
  });
});

describe("isOverlayActionEnabled", () => {
  const recording = {
    currentMode: "transcription",
    phase: "recording",
    processing: false,
    disabled: false,
    elementDisabled: false,
  } as const;
  // Both busy flags are set, so a control that is still enabled here owes it to an exception made
  // before the general busy check.
  const busy = { ...recording, phase: "processing", processing: true, disabled: true } as const;
  const copilot = { ...recording, currentMode: "copilot" } as const;

  it.each([
    ["stop", undefined, recording, true],
    ["stop", undefined, busy, false],
    ["cancel", undefined, busy, true],
    ["toast_dismiss", undefined, busy, true],
    ["toast_dismiss", undefined, { ...busy, elementDisabled: true }, false],
    ["open_chat", undefined, recording, false],
    ["open_chat", undefined, copilot, true],
    ["start_transcription", undefined, recording, false],
    ["start_transcription", undefined, { ...recording, currentMode: "idle-line" as const }, true],
    ["switch_mode", "copilot", recording, true],
    ["switch_mode", "copilot", copilot, false],
    ["switch_mode", "copilot", { ...recording, phase: "starting" as const }, false],
  ])("%s to %s", (type, targetMode, context, expected) => {
    const descriptor = parseOverlayActionDescriptor(type, targetMode);
    // A null descriptor would come out as null, not false, so a row with a misspelt action fails
    // instead of passing as disabled.
    expect(descriptor && isOverlayActionEnabled(descriptor, context)).toBe(expected);
  });

  it("knows no other markup as a control", () => {
    expect(parseOverlayActionDescriptor("switch_mode", "meeting")).toBeNull();
    expect(parseOverlayActionDescriptor("toast_hover")).toBeNull();
  });
});
