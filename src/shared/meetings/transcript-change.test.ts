/*
 * Checks that a change found between two transcripts turns the older into the newer, and how many
 * utterances it sends. Each letter in the table is one utterance.
 */
import { expect, test } from "vitest";
import type { MeetingUtterance } from "../history/history-records.ts";
import { applyTranscriptChange, findTranscriptChange } from "./transcript-change.ts";

/**
 * Everything but `text` is equal, so the text alone decides which utterances differ.
 */
const say = (text: string): MeetingUtterance => ({
  id: "",
  speaker: "You",
  start: 0,
  end: 1,
  text,
  words: [],
  isFinal: true,
});

test.each([
  { what: "a new sentence", before: "a b c", now: "a b c d", sent: 1 },
  {
    what: "a sentence of the other side that was heard late",
    before: "a b d",
    now: "a b c d",
    sent: 2,
  },
  { what: "a sentence understood anew", before: "a b x", now: "a b c", sent: 1 },
  { what: "a sentence taken back", before: "a b c", now: "a b", sent: 0 },
  { what: "nothing new", before: "a b", now: "a b", sent: 0 },
  { what: "the next meeting", before: "a b", now: "", sent: 0 },
])("$what sends $sent", ({ before, now, sent }) => {
  // Splitting an empty string gives one empty piece; the filter makes that an empty transcript.
  const read = (texts: string) => texts.split(" ").filter(Boolean).map(say);
  const change = findTranscriptChange(read(before), read(now));
  expect(change.utterances).toHaveLength(sent);
  expect(applyTranscriptChange(read(before), change)).toEqual(read(now));
});
