import { expect, it } from "vitest";
import { formatUserFacingErrorText } from "../../../src/shared/errors/user-facing-error.ts";
import { describeEngineError } from "./describe-engine-error.ts";

const UPDATE = formatUserFacingErrorText({ code: "update_required" }, "dictation");
const RECORDING = formatUserFacingErrorText("MediaRecorder failed", "dictation");

it.each([
  ["", ""],
  ["No voice detected.", "No voice detected."],
  ["Retry completed successfully. Model: large", "Retry completed successfully. Model: large"],
  // Both would read as something else the second time.
  [UPDATE, UPDATE],
  [RECORDING, RECORDING],
  ["fetch failed", "You're offline. Check your internet connection and try again."],
])("shows %j as it helps most", (text, shown) => {
  expect(describeEngineError(text)).toBe(shown);
});
