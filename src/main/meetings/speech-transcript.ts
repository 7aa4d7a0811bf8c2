import type { MeetingSpeechToken } from "../../shared/cloud/meeting-protocol.ts";
import type { MeetingUtterance, MeetingWord } from "../../shared/history/history-records.ts";
import type { MeetingSource } from "../../shared/meetings/cloud-meeting.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { startsThai } from "../../shared/unspaced-writing.ts";
import { isFiniteNumber } from "../../shared/value-kinds.ts";

/** One socket's place in the meeting. */
export interface SpeechStreamPosition {
  source: MeetingSource;
  /** Grows with every socket that replaces a lost one. */
  generation: number;
  /** When the socket's sound began, in seconds from the meeting's start. */
  timeOffsetSeconds: number;
  /** Numbers the utterances of a source. Provisional ones use numbers up too. */
  tokenSequence: number;
}

const ALPHABET_LENGTH = 26;

/** "Speaker A" to "Speaker Z", then "Speaker A2". A label is never given to somebody else. */
export function createSpeakerLabels(): (key: string) => string {
  const labels = new Map<string, string>();
  return (key) => {
    const known = labels.get(key);
    if (known) return known;
    const index = labels.size;
    const letter = String.fromCharCode(65 + (index % ALPHABET_LENGTH));
    const round = Math.floor(index / ALPHABET_LENGTH) + 1;
    const label = `Speaker ${letter}${round > 1 ? round : ""}`;
    labels.set(key, label);
    return label;
  };
}

/** Marks such as the end of an utterance come as tokens too. */
const isContent = ({ text }: MeetingSpeechToken) =>
  typeof text === "string" && text !== "" && !/^<[^<>]*>$/.test(text.trim());

/** In Thai, the space before an utterance tells that it begins a phrase, and not in mid-word. */
function tidySpaces(text: string): string {
  const tidy = text.replace(/\s+/g, " ").trim();
  return /^\s/.test(text) && startsThai(tidy) ? ` ${tidy}` : tidy;
}

const secondsOf = (milliseconds: unknown) =>
  isFiniteNumber(milliseconds) && milliseconds >= 0 ? milliseconds / 1000 : null;

/** The words of one message, as one utterance for each run of the same speaker. */
export function tokensToUtterances(
  tokens: MeetingSpeechToken[],
  stream: SpeechStreamPosition,
  options: {
    executionId: string;
    isFinal: boolean;
    /** Whose words these are, by the speech service's mark. */
    labelOf: (speaker: string) => string;
  },
): MeetingUtterance[] {
  const { source, generation, timeOffsetSeconds: offset } = stream;
  const utterances: MeetingUtterance[] = [];
  for (const token of tokens.filter(isContent)) {
    const last = utterances.at(-1);
    const speaker = options.labelOf(trimmed(token.speaker) || "0");
    const startsAt = secondsOf(token.start_ms);
    const endsAt = secondsOf(token.end_ms);
    const start = startsAt === null ? (last?.end ?? offset) : offset + startsAt;
    const word: MeetingWord = {
      text: token.text,
      start,
      end: endsAt === null ? start : offset + endsAt,
      confidence: isFiniteNumber(token.confidence) ? token.confidence : null,
      language: trimmed(token.language) || null,
      speaker,
    };
    if (last?.speaker === speaker) {
      last.text += word.text;
      last.end = Math.max(last.end, word.end);
      last.words.push(word);
      last.language ??= word.language ?? null;
      continue;
    }
    utterances.push({
      id: [options.executionId, source, generation, stream.tokenSequence].join(":"),
      source,
      speaker,
      start,
      end: word.end,
      text: word.text,
      words: [word],
      confidence: word.confidence ?? null,
      language: word.language ?? null,
      isFinal: options.isFinal,
    });
    stream.tokenSequence += 1;
  }
  return utterances
    .map((utterance) => ({ ...utterance, text: tidySpaces(utterance.text) }))
    .filter(({ text }) => text !== "");
}
