/*
 * Checks how utterances become paragraphs and lines of text, and how such text is read back. The
 * utterances come from `say` and pass through grouping or formatting; the cases cover times,
 * turns, spaces between pieces, paragraph limits and gaps.
 */
import { expect, test } from "vitest";
import type { MeetingUtterance } from "../history/history-records.ts";
import {
  formatMeetingTime,
  formatTranscriptAsText,
  groupMeetingTranscriptParagraphs,
  readTranscriptText,
} from "./transcript-text.ts";

const say = (
  speaker: string,
  start: number,
  end: number,
  text: string,
  isFinal = true,
): MeetingUtterance => ({ id: "", speaker, start, end, text, words: [], isFinal });

// Times are rounded to whole seconds, and minutes run on past 60 instead of becoming hours.
test.each([
  [3599.5, "60:00"],
  [-5, "00:00"],
  [6000, "100:00"],
  [Number.NaN, "00:00"],
])("%s seconds read %s", (seconds, text) => expect(formatMeetingTime(seconds)).toBe(text));

test("everybody's turn is one paragraph, however long they pause", () => {
  // Out of order on purpose. By time, the pieces of Speaker A at 2 and 40 s follow each other and
  // join across 36 s of silence. The nameless "Good" takes the speaker of the piece it joins, and
  // the blank text leaves no paragraph.
  const utterances = [
    say("Speaker A", 40, 41, "Then", false),
    say("You", 50, 51, "Yes."),
    say("Speaker A", 2, 4, " First "),
    say("", 60, 61, "Good"),
    say("Speaker A", 62, 62, ", bye."),
    say("You", 63, 63, "  "),
  ];
  const paragraphs = groupMeetingTranscriptParagraphs(utterances);
  expect(paragraphs).toMatchObject([
    { speaker: "Speaker A", start: 2, end: 41, text: "First Then", isFinal: false },
    { speaker: "You", text: "Yes." },
    { speaker: "Speaker A", text: "Good, bye.", isFinal: true },
  ]);
  // Grouping must leave its input as it was, untrimmed text included.
  expect(utterances[2]?.text).toBe(" First ");
  expect(formatTranscriptAsText(utterances, { You: "Ana" })).toBe(
    "[00:02] Speaker A: First Then\n[00:50] Ana: Yes.\n[01:00] Speaker A: Good, bye.",
  );
});

// The bars part the pieces as they arrive. Japanese pieces join without spaces, even around "PC";
// Thai keeps the space it came with and gets one before "Ann"; Korean gets one between the pieces.
test.each([
  ["会議を|始めます|。|PC|を使う", "会議を始めます。PCを使う"],
  ["สวัส|ดีครับ| ผม|ชื่อ|Ann", "สวัสดีครับ ผมชื่อ Ann"],
  ["회의를|시작", "회의를 시작"],
])("a sentence that comes as %s has spaces only where they belong", (pieces, sentence) => {
  const utterances = pieces.split("|").map((text, second) => say("You", second, second, text));
  expect(formatTranscriptAsText(utterances, {})).toBe(`[00:00] You: ${sentence}`);
});

test.each([
  { pieces: [" Hel", "lo", " there"], pauseS: 0, sentence: "Hello there" },
  // A connection that took another's place begins without a space.
  { pieces: [" Well", "then"], pauseS: 1, sentence: "Well then" },
])("what the cloud hears as $pieces is $sentence", ({ pieces, pauseS, sentence }) => {
  const utterances = pieces.map((text, index) => {
    // With a pause of 1, the second piece runs from 2 to 3 s, a second after the first has ended.
    const [start, end] = [index * (1 + pauseS), index * (1 + pauseS) + 1];
    const words = [{ text, start, end, confidence: null }];
    // `text` is trimmed while `words` keeps the piece as heard, so only the words show that "lo"
    // continues "Hel".
    return { ...say("You", start, end, text.trim()), source: "mic" as const, words };
  });
  expect(formatTranscriptAsText(utterances, {})).toBe(`[00:00] You: ${sentence}`);
});

// The first piece ends at 10 s: a pause of exactly 8 s still joins, 8.01 s does not. A paragraph
// of 899 characters takes one more piece, one of 900 does not.
test.each([
  { start: 18, length: 5, count: 1 },
  { start: 18.01, length: 5, count: 2 },
  { start: 11, length: 899, count: 1 },
  { start: 11, length: 900, count: 2 },
])("without speakers, $length characters and a next word at $start s make $count", (next) => {
  // The speakers differ to show that without `identifySpeakers` a change of speaker starts no new
  // paragraph.
  const utterances = [
    say("You", 0, 10, "x".repeat(next.length)),
    say("Speaker A", next.start, 30, "y"),
  ];
  const paragraphs = groupMeetingTranscriptParagraphs(utterances, { identifySpeakers: false });
  expect(paragraphs).toHaveLength(next.count);
  expect(paragraphs[0]?.speaker).toBe("");
});

/**
 * The second gap lasts 61.6 s, which is rounded to 62 and reads 1:02.
 */
const GAPS = [
  { side: "all", start: 5, end: 47 },
  { side: "system", start: 70, end: 131.6 },
  { side: "mic", start: 140, end: null },
] as const;

test("a gap stands where it was, and parts even what one person said", () => {
  const utterances = [say("You", 2, 4, "Before"), say("You", 50, 51, "and after")];
  expect(formatTranscriptAsText(utterances, {}, { gaps: GAPS }).split("\n")).toEqual([
    "[00:02] You: Before",
    "[00:05] Not heard for 0:42",
    "[00:50] You: and after",
    "[01:10] The others were not heard for 1:02",
    "[02:20] You are not heard at the moment",
  ]);
  const unnamed = groupMeetingTranscriptParagraphs(utterances, {
    identifySpeakers: false,
    gaps: GAPS.slice(0, 1),
  });
  expect(unnamed.map(({ text }) => text)).toEqual(["Before", "Not heard for 0:42", "and after"]);
});

test("a saved text reads as it was written, whatever colons are in it", () => {
  const utterances = [
    say("Speaker A", 3, 4, "Note this: it works."),
    say("You", 100 * 60, 6001, "Good: bye."),
  ];
  // The name has a colon of its own, so reading back needs the list of names to see where the
  // speaker ends. "You" is recognised without being on it.
  const names = { "Speaker A": "Lisbon: Ana" };
  const read = (identifySpeakers: boolean) =>
    readTranscriptText(
      formatTranscriptAsText(utterances, names, { identifySpeakers, gaps: GAPS.slice(0, 1) }),
      Object.values(names),
    ).map(({ start, speaker, text }) => [start, speaker, text]);
  expect(read(true)).toEqual([
    [3, "Lisbon: Ana", "Note this: it works."],
    [5, "", "Not heard for 0:42"],
    [6000, "You", "Good: bye."],
  ]);
  // Written without speakers, "Note this:" must stay in the text and not be taken for a name.
  expect(read(false).map(([, , text]) => text)).toEqual([
    "Note this: it works.",
    "Not heard for 0:42",
    "Good: bye.",
  ]);
  // Text without a time in front is kept whole, with no speaker.
  expect(readTranscriptText("Imported from elsewhere.", [])).toMatchObject([
    { speaker: "", text: "Imported from elsewhere." },
  ]);
});
