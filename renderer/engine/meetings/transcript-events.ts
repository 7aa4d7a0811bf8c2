import type { MeetingUtterance } from "../../../src/shared/history/history-records.ts";
import { showRuntimeFailureToast } from "../pill/toasts.ts";
import { setMeetingIssue } from "./meeting-view.ts";

const textOf = (value: unknown) => (typeof value === "string" ? value : "");

/** What a recogniser sent as its transcript, with every field that the engine relies on. */
export function normalizeMeetingUtterances(
  utterances: readonly Partial<MeetingUtterance>[] | undefined,
  isFinal: boolean,
): MeetingUtterance[] {
  return (utterances ?? [])
    .map((utterance) => ({
      ...utterance,
      id: textOf(utterance.id),
      speaker: textOf(utterance.speaker) || "Speaker A",
      start: Number(utterance.start) || 0,
      end: Number(utterance.end) || 0,
      text: textOf(utterance.text),
      words: Array.isArray(utterance.words) ? utterance.words : [],
      isFinal: isFinal || utterance.isFinal === true,
    }))
    .filter(({ text }) => text.trim() !== "");
}

/** The meeting goes on. */
export function reportTranscriptionIssue(message: string, dedupeKey: string): void {
  setMeetingIssue("transcription", message);
  showRuntimeFailureToast(message, { title: "Meeting transcription", dedupeKey, retryable: false });
}
