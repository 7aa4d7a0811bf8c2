/*
 * Passes dictation errors and the last transcription to the voice engine without making the caller
 * wait: nothing is returned, and a rejected command ends as a console warning.
 */
import { errorMessage } from "../errors/error-message.ts";
import { callEngineCommand } from "./engine-client.ts";

function warnAbout(what: string) {
  return (error: unknown) => console.warn(`Voice engine ${what} failed:`, errorMessage(error));
}

export function reportDictationErrorToEngine(message: string): void {
  callEngineCommand("setDictationError", message).catch(warnAbout("error update"));
}

export function reportLastTranscriptionToEngine(text: string, requestId: string | null): void {
  callEngineCommand("setLastTranscription", text, requestId).catch(
    warnAbout("last transcription update"),
  );
}
