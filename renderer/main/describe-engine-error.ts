import {
  getUserFacingError,
  isUserFacingErrorText,
} from "../../src/shared/errors/user-facing-error.ts";

/** Causes that the user can do something about. */
const USEFUL_CODES = new Set([
  "UPDATE_REQUIRED",
  "AUTH_REQUIRED",
  "ACCOUNT_LIMIT_REACHED",
  "NETWORK_UNAVAILABLE",
  "REQUEST_TIMED_OUT",
  "MICROPHONE_ACCESS_NEEDED",
]);

/**
 * The engine's error line also carries good news and notices that other views sent there, and a
 * failed request in the history keeps its sentence. Only a technical text with a known cause is put
 * into better words.
 */
export function describeEngineError(text: string): string {
  if (!text || isUserFacingErrorText(text)) return text;
  const { code, title, message } = getUserFacingError(text, { operation: "dictation" });
  return USEFUL_CODES.has(code) ? `${title}. ${message}` : text;
}
