import { expect, it } from "vitest";
import {
  createHiddenOverlaySession,
  isLegalOverlaySession,
  normalizeOverlaySession,
  OVERLAY_MODES,
  OVERLAY_PHASES,
} from "./overlay-session.ts";

it("knows the twelve pairs of phase and mode that exist", () => {
  const pairs = OVERLAY_PHASES.flatMap((phase) =>
    OVERLAY_MODES.filter((mode) => isLegalOverlaySession(phase, mode)).map(
      (mode) => `${phase} ${mode}`,
    ),
  );
  expect(pairs).toEqual([
    "hidden none",
    "idle none",
    "starting transcription",
    "starting copilot",
    "starting meeting",
    "recording transcription",
    "recording copilot",
    "recording meeting",
    "processing transcription",
    "processing copilot",
    "processing meeting",
    "toast none",
  ]);
});

const hidden = (sequence = 0, generation = 0) => createHiddenOverlaySession(sequence, generation);

it.each([
  ["nothing", undefined, hidden()],
  ["a list", [{ phase: "idle", mode: "none" }], hidden()],
  [
    "an illegal pair",
    { phase: "recording", mode: "none", sequence: 7, generation: 2 },
    hidden(7, 2),
  ],
  ["another spelling", { phase: "Recording", mode: "meeting", sequence: 2.5 }, hidden(3)],
  ["odd counters", { phase: "hidden", mode: "none", sequence: -4, generation: "x" }, hidden()],
  [
    "odd fields",
    { phase: "starting", mode: "meeting", text: 5, overlay: [], extra: true },
    { ...hidden(), phase: "starting", mode: "meeting" },
  ],
])("makes a session of %s", (_name, value, session) => {
  expect(normalizeOverlaySession(value)).toEqual(session);
});
