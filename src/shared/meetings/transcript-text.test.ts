import { expect, test } from "vitest";
import type { MeetingUtterance } from "../history/history-records.ts";
import {
  formatMeetingTime,
  formatTranscriptAsText,
  groupMeetingTranscriptParagraphs,
} from "./transcript-text.ts";

const say = (
  speaker: string,
  start: number,
  end: number,
  text: string,
  isFinal = true,
): MeetingUtterance => ({ id: "", speaker, start, end, text, words: [], isFinal });

test.each([
  [3599.5, "60:00"],
  [-5, "00:00"],
  [6000, "100:00"],
  [Number.NaN, "00:00"],
])("%s seconds read %s", (seconds, text) => expect(formatMeetingTime(seconds)).toBe(text));

test("everybody's turn is one paragraph, however long they pause", () => {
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
  expect(utterances[2]?.text).toBe(" First ");
  expect(formatTranscriptAsText(utterances, { You: "Ana" })).toBe(
    "[00:02] Speaker A: First Then\n[00:50] Ana: Yes.\n[01:00] Speaker A: Good, bye.",
  );
});

test.each([
  { start: 18, length: 5, count: 1 },
  { start: 18.01, length: 5, count: 2 },
  { start: 11, length: 899, count: 1 },
  { start: 11, length: 900, count: 2 },
])("without speakers, $length characters and a next word at $start s make $count", (next) => {
  const utterances = [
    say("You", 0, 10, "x".repeat(next.length)),
    say("Speaker A", next.start, 30, "y"),
  ];
  const paragraphs = groupMeetingTranscriptParagraphs(utterances, { identifySpeakers: false });
  expect(paragraphs).toHaveLength(next.count);
  expect(paragraphs[0]?.speaker).toBe("");
});
