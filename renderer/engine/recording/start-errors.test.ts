import { expect, it } from "vitest";
import { normalizeVoiceSessionStartupError, VoiceSessionStartupError } from "./start-errors.ts";

const startup = (message: string, code: string) => new VoiceSessionStartupError(message, { code });

it.each([
  [startup("Not ready within 10 s.", "MICROPHONE_ACQUISITION_TIMEOUT"), "microphone_start_timeout"],
  [new Error("Microphone: permission denied, timed out"), "microphone_permission_denied"],
  [
    startup("Could not start audio source", "recorder_start_failed"),
    "microphone_source_unavailable",
  ],
  [new DOMException("Requested device not found", "NotFoundError"), "voice_start_failed"],
  [new Error("Microphone access failed: NotFoundError"), "microphone_not_found"],
  [new Error("Microphone access failed: OverconstrainedError"), "microphone_not_found"],
  [new Error("Microphone acquisition was canceled."), "microphone_access_failed"],
  [startup("Unsupported here.", "media_recorder_unsupported"), "media_recorder_unsupported"],
  [null, "voice_start_failed"],
])("%s is %s", (error, code) => {
  const failure = normalizeVoiceSessionStartupError(error);
  expect(failure.code).toBe(code);
  expect(failure.destination?.section).toBe(code.startsWith("microphone_") ? "app" : undefined);
});
