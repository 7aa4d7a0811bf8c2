import type { MeetingUtterance, SpeakerNames } from "../history/history-records.ts";

// How a meeting's transcript reads, on the screen, in a copy and in the history.

const PAUSE_BETWEEN_PARAGRAPHS_S = 8;
const FULL_PARAGRAPH_LENGTH = 900;
const UNNAMED_SPEAKER = "Speaker A";

interface TranscriptOptions {
  identifySpeakers?: boolean;
}

/** "00:00". The minutes of a long meeting grow past two digits. */
export function formatMeetingTime(totalSeconds: number): string {
  const seconds = Math.max(0, Math.round(totalSeconds) || 0);
  return [Math.floor(seconds / 60), seconds % 60]
    .map((part) => String(part).padStart(2, "0"))
    .join(":");
}

const appendTranscriptText = (text: string, addition: string) =>
  `${text}${/^[,.;:!?)]/.test(addition) ? "" : " "}${addition}`;

/** With speakers, one paragraph for each turn; without, one for each stretch that reads well. */
export function groupMeetingTranscriptParagraphs(
  utterances: readonly MeetingUtterance[],
  { identifySpeakers = true }: TranscriptOptions = {},
): MeetingUtterance[] {
  const paragraphs: MeetingUtterance[] = [];
  for (const utterance of utterances.toSorted((a, b) => a.start - b.start)) {
    // An hour of one voice is one paragraph: it must not be trimmed anew with each of its words.
    const text = utterance.text.trim();
    if (text === "") continue;
    const speaker = identifySpeakers ? utterance.speaker || UNNAMED_SPEAKER : "";
    const last = paragraphs.at(-1);
    const goesOn = identifySpeakers
      ? last?.speaker === speaker
      : last !== undefined &&
        utterance.start - last.end <= PAUSE_BETWEEN_PARAGRAPHS_S &&
        last.text.length < FULL_PARAGRAPH_LENGTH;
    if (last && goesOn) {
      last.text = appendTranscriptText(last.text, text);
      last.end = Math.max(last.end, utterance.end);
      last.words.push(...utterance.words);
      last.isFinal &&= utterance.isFinal;
    } else {
      paragraphs.push({ ...utterance, speaker, text, words: [...utterance.words] });
    }
  }
  return paragraphs;
}

/** One line for each paragraph, as in "[00:03] Ana: Good morning." */
export function formatTranscriptAsText(
  utterances: readonly MeetingUtterance[],
  speakerNames: SpeakerNames,
  { identifySpeakers = true }: TranscriptOptions = {},
): string {
  return groupMeetingTranscriptParagraphs(utterances, { identifySpeakers })
    .map(({ start, speaker, text }) => {
      const name = identifySpeakers ? `${speakerNames[speaker] || speaker}: ` : "";
      return `[${formatMeetingTime(start)}] ${name}${text}`;
    })
    .join("\n");
}
