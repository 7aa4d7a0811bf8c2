import type { TriggerInput, VoiceSessionTask } from "../../../src/shared/engine/voice-types.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { emitMeetingHistoryUpdated } from "../../../src/shared/history/history-notices.ts";
import { callEngineCommand } from "./engine-client.ts";

/** Null ends a recording whatever it is for. */
export function requestToggleRecording(
  mode: VoiceSessionTask | null,
  trigger: TriggerInput | null = null,
): Promise<null> {
  return callEngineCommand("toggleRecording", mode, trigger);
}

export function requestOverlayImproveWriting(
  enabled: boolean,
  trigger: TriggerInput | null = null,
): Promise<boolean> {
  return callEngineCommand("setOverlayImproveWritingEnabled", enabled, trigger);
}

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

/** To whoever counts meetings, and to the engine, which still shows the last one. */
export function reportDeletedMeetings(): void {
  emitMeetingHistoryUpdated();
  callEngineCommand("forgetSavedMeeting").catch(warnAbout("deletion of meetings"));
}

export function reportDeletedDraft(requestId: string): void {
  callEngineCommand("forgetMeetingDraft", requestId).catch(warnAbout("deletion of a draft"));
}

export function reportMendedMeeting(): void {
  callEngineCommand("forgetFailedMeeting").catch(warnAbout("end of a meeting's error"));
}
