import { expect, it } from "vitest";
import {
  isIndicatorState,
  isLegalOverlaySession,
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

const badge = { iconDataUrl: "", label: "Editor", letter: "E", loading: false };
const state = (fields: object) => ({ phase: "recording", mode: "copilot", ...fields });

it.each([
  [state({}), true],
  [state({ text: "", overlay: null, sequence: 4 }), true],
  [state({ overlay: { latched: true, appBadge: badge, later: [] } }), true],
  [state({ mode: "none" }), false],
  [state({ text: 5 }), false],
  [state({ sequence: -1 }), false],
  [state({ overlay: [] }), false],
  [state({ overlay: { latched: "yes" } }), false],
  [state({ overlay: { appBadge: { ...badge, label: 7 } } }), false],
  [[state({})], false],
  [undefined, false],
])("takes %j for a state: %s", (value, isState) => {
  expect(isIndicatorState(value)).toBe(isState);
});
