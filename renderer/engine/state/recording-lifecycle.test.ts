/*
 * Tests the recording lifecycle as a table of moves between phases, followed by the rules for its
 * abort controller and stop intent. Every case starts from a new lifecycle that inPhase brings to
 * the wanted phase. The table states for each pair of phases whether the move happens, does
 * nothing or throws.
 */
import { describe, expect, it, vi } from "vitest";
import type { StopIntent } from "../../../src/shared/engine/voice-types.ts";
import {
  createRecordingLifecycle,
  RECORDING_PHASES,
  type RecordingPhase,
} from "./recording-lifecycle.ts";

const createHeld = () => ({
  controller: new AbortController(),
  stopIntent: "process" as StopIntent,
});

function inPhase(phase: RecordingPhase) {
  const lifecycle = createRecordingLifecycle();
  const held = createHeld();
  // An idle lifecycle is never given the controller, which is why the table test expects that one
  // to stay unaborted. "finalizing" is reached straight from "preparing", a move the table allows.
  if (phase !== "idle") lifecycle.begin(held);
  if (phase === "recording") lifecycle.markRecording();
  if (phase === "finalizing") lifecycle.markFinalizing();
  return { lifecycle, controller: held.controller };
}

describe("recording lifecycle", () => {
  // Keyed by the phase a call leads to, so the table can look up the call for each target. The way
  // to "idle" is release.
  const moves = {
    preparing: (lifecycle: ReturnType<typeof createRecordingLifecycle>) =>
      lifecycle.begin(createHeld()),
    recording: (lifecycle: ReturnType<typeof createRecordingLifecycle>) =>
      lifecycle.markRecording(),
    finalizing: (lifecycle: ReturnType<typeof createRecordingLifecycle>) =>
      lifecycle.markFinalizing(),
    idle: (lifecycle: ReturnType<typeof createRecordingLifecycle>) => lifecycle.release(),
  };
  // "same" is a move that does nothing and tells nobody.
  const table: Record<RecordingPhase, Record<RecordingPhase, "moves" | "same" | "fails">> = {
    idle: { idle: "same", preparing: "moves", recording: "fails", finalizing: "fails" },
    preparing: { idle: "moves", preparing: "fails", recording: "moves", finalizing: "moves" },
    recording: { idle: "moves", preparing: "fails", recording: "same", finalizing: "moves" },
    finalizing: { idle: "moves", preparing: "fails", recording: "fails", finalizing: "same" },
  };
  const cases = RECORDING_PHASES.flatMap((from) =>
    RECORDING_PHASES.map((to) => ({ from, to, outcome: table[from][to] })),
  );

  it.each(cases)("$from to $to: $outcome", ({ from, to, outcome }) => {
    const { lifecycle, controller } = inPhase(from);
    const listener = vi.fn();
    // Subscribed after the setup, so the moves made by inPhase are not counted.
    lifecycle.subscribe(listener);
    if (outcome === "fails") {
      expect(() => moves[to](lifecycle)).toThrow(`Recording cannot move from ${from} to ${to}.`);
      expect(lifecycle.phase).toBe(from);
      // A refused move must leave the held controller in place too. From "preparing", the failed
      // second begin brings a controller of its own, yet abort still has to reach the first.
      lifecycle.abort();
      expect(controller.signal.aborted).toBe(from !== "idle");
    } else {
      moves[to](lifecycle);
      expect(lifecycle.phase).toBe(to);
    }
    // Exactly one notice for a real move, and none for a repeated phase or a refused move.
    expect(listener).toHaveBeenCalledTimes(outcome === "moves" ? 1 : 0);
  });

  it.each([
    ["has ended", "release"],
    ["is beyond recall", "detachAbortController"],
  ] as const)("aborts nothing that %s", (_name, letGo) => {
    const { lifecycle, controller } = inPhase("finalizing");
    // Shows that the controller was held to begin with; otherwise the checks after letting go
    // would pass without proving anything.
    expect(lifecycle.isCurrentController(controller)).toBe(true);
    lifecycle[letGo]();
    lifecycle.abort();
    expect(lifecycle.isCurrentController(controller)).toBe(false);
    expect(controller.signal.aborted).toBe(false);
  });

  it("keeps a stop intent over the release, until the next start", () => {
    const { lifecycle } = inPhase("recording");
    lifecycle.setStopIntent("open_chat");
    lifecycle.release();
    // The intent can still be read after the recording has ended. Only the next begin replaces it,
    // with the "process" that createHeld supplies.
    expect(lifecycle.stopIntent).toBe("open_chat");
    lifecycle.begin(createHeld());
    expect(lifecycle.stopIntent).toBe("process");
  });
});
