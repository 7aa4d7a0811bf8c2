import type { MeetingUtterance, SpeakerNames } from "../history/history-records.ts";
import { endsUnspaced, isThaiPhrase, startsUnspaced } from "../unspaced-writing.ts";
import { describeTranscriptGap, type TranscriptGap } from "./transcript-gaps.ts";

// How a meeting's transcript reads, on the screen, in a copy and in the history.

const PAUSE_BETWEEN_PARAGRAPHS_S = 8;
const FULL_PARAGRAPH_LENGTH = 900;
const LONGEST_PAUSE_IN_WORD_S = 0.3;
const UNNAMED_SPEAKER = "Speaker A";

interface TranscriptOptions {
  identifySpeakers?: boolean;
  gaps?: readonly TranscriptGap[];
}

/** What one person said in one go, or where words are missing. */
export interface TranscriptParagraph extends MeetingUtterance {
  isGap?: boolean;
}

const toGapParagraph = (gap: TranscriptGap): TranscriptParagraph => ({
  id: "",
  speaker: "",
  start: gap.start,
  end: gap.end ?? gap.start,
  text: describeTranscriptGap(gap),
  words: [],
  isFinal: true,
  isGap: true,
});

/** "00:00". The minutes of a long meeting grow past two digits. */
export function formatMeetingTime(totalSeconds: number): string {
  const seconds = Math.max(0, Math.round(totalSeconds) || 0);
  return [Math.floor(seconds / 60), seconds % 60]
    .map((part) => String(part).padStart(2, "0"))
    .join(":");
}

/** The cloud's recogniser may end a piece in mid-word. It puts a space before each word of its own. */
function isMidWord(before: MeetingUtterance, { source, start, words }: MeetingUtterance): boolean {
  const goesOn = source === before.source && start - before.end < LONGEST_PAUSE_IN_WORD_S;
  return source !== undefined && goesOn && /^\S/.test(words[0]?.text ?? "");
}

/** A sentence comes in pieces. */
function findSpaceBetween(before: MeetingUtterance, after: MeetingUtterance): "" | " " {
  const [said, text] = [before.text.trim(), after.text.trimStart()];
  if (/^[,.;:!?)]/.test(text) || endsUnspaced(said) || startsUnspaced(text)) return "";
  // The recogniser's own space stands where a phrase begins.
  return isThaiPhrase(said, after.text) || isMidWord(before, after) ? "" : " ";
}

/** With speakers, one paragraph for each turn; without, one for each stretch that reads well. */
export function groupMeetingTranscriptParagraphs(
  utterances: readonly MeetingUtterance[],
  { identifySpeakers = true, gaps = [] }: TranscriptOptions = {},
): TranscriptParagraph[] {
  const paragraphs: TranscriptParagraph[] = [];
  let before: MeetingUtterance | undefined;
  let missing = gaps.map(toGapParagraph);
  const addGapsUntil = (time: number) => {
    paragraphs.push(...missing.filter(({ start }) => start < time));
    missing = missing.filter(({ start }) => start >= time);
  };
  for (const utterance of utterances.toSorted((a, b) => a.start - b.start)) {
    // An hour of one voice is one paragraph: it must not be trimmed anew with each of its words.
    const text = utterance.text.trim();
    if (text === "") continue;
    addGapsUntil(utterance.start);
    const speaker = identifySpeakers ? utterance.speaker || UNNAMED_SPEAKER : "";
    const last = paragraphs.at(-1);
    const goesOn = identifySpeakers
      ? last?.speaker === speaker
      : last !== undefined &&
        utterance.start - last.end <= PAUSE_BETWEEN_PARAGRAPHS_S &&
        last.text.length < FULL_PARAGRAPH_LENGTH;
    if (last && before && goesOn && !last.isGap) {
      last.text += findSpaceBetween(before, utterance) + text;
      last.end = Math.max(last.end, utterance.end);
      last.words.push(...utterance.words);
      last.isFinal &&= utterance.isFinal;
    } else {
      paragraphs.push({ ...utterance, speaker, text, words: [...utterance.words] });
    }
    before = utterance;
  }
  addGapsUntil(Infinity);
  return paragraphs;
}

/** One line for each paragraph, as in "[00:03] Ana: Good morning." */
export function formatTranscriptAsText(
  utterances: readonly MeetingUtterance[],
  speakerNames: SpeakerNames,
  options: TranscriptOptions = {},
): string {
  return groupMeetingTranscriptParagraphs(utterances, options)
    .map(({ start, speaker, text }) => {
      const name = speaker && `${speakerNames[speaker] || speaker}: `;
      return `[${formatMeetingTime(start)}] ${name}${text}`;
    })
    .join("\n");
}

const LINE = /^\[(\d+):(\d\d)\] (.*)$/;
const LABEL = /^(You|Speaker [A-Z]\d*): /;
const GAP = / heard for \d+:\d\d$/;

/** The paragraphs of a text as it was saved. `names` are those that its speakers were given. */
export function readTranscriptText(
  finalText: string,
  names: readonly string[],
): Pick<TranscriptParagraph, "speaker" | "start" | "text" | "isGap">[] {
  return finalText.split("\n").map((line) => {
    const [, minutes = 0, seconds = 0, said = line] = LINE.exec(line) ?? [];
    const name = names.find((given) => said.startsWith(`${given}: `)) ?? LABEL.exec(said)?.[1];
    return {
      speaker: name ?? "",
      start: Number(minutes) * 60 + Number(seconds),
      text: name ? said.slice(name.length + 2) : said,
      isGap: !name && GAP.test(said),
    };
  });
}
