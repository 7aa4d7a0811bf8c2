import type { MeetingUtterance } from "../history/history-records.ts";
import type { TranscriptGap } from "./transcript-gaps.ts";

/**
 * How a transcript travels. Words come several times a second, and after two hours the whole of it
 * is megabytes: a message holds what is new since the last one.
 */
export interface MeetingTranscriptChange {
  /** So many of the utterances sent before stay. `utterances` take the place of all that followed. */
  keptCount: number;
  utterances: MeetingUtterance[];
  /** The guesses at what is being said now, always whole. */
  provisionalUtterances: MeetingUtterance[];
  /** For those who show it: where words are missing. Always whole too. */
  gaps?: TranscriptGap[];
}

const COMPARED = ["id", "speaker", "start", "end", "text", "isFinal"] as const;

const isSame = (a: MeetingUtterance | undefined, b: MeetingUtterance | undefined) =>
  a === b || (!!a && !!b && COMPARED.every((field) => a[field] === b[field]));

/** What makes the utterances of `before` those of `now`. */
export function findTranscriptChange(
  before: readonly MeetingUtterance[],
  now: readonly MeetingUtterance[],
): Pick<MeetingTranscriptChange, "keptCount" | "utterances"> {
  const firstNew = now.findIndex((utterance, index) => !isSame(utterance, before[index]));
  const keptCount = firstNew < 0 ? now.length : firstNew;
  return { keptCount, utterances: now.slice(keptCount) };
}

/** Answers the same list when nothing has changed. */
export function applyTranscriptChange(
  before: MeetingUtterance[],
  { keptCount, utterances }: Pick<MeetingTranscriptChange, "keptCount" | "utterances">,
): MeetingUtterance[] {
  const isSameList = keptCount === before.length && utterances.length === 0;
  return isSameList ? before : [...before.slice(0, keptCount), ...utterances];
}
