import { expect, test } from "vitest";
import type { MeetingSpeechToken } from "../../shared/cloud/meeting-protocol.ts";
import { createSpeakerLabels, tokensToUtterances } from "./speech-transcript.ts";

const stream = () => ({
  source: "system" as const,
  generation: 1,
  timeOffsetSeconds: 65,
  tokenSequence: 12,
});

function read(tokens: MeetingSpeechToken[], position = stream()) {
  return tokensToUtterances(tokens, position, {
    executionId: "run",
    isFinal: true,
    labelOf: (speaker) => `Speaker ${speaker}`,
  });
}

test("word parts, marks and speakers become one utterance for each turn", () => {
  const utterances = read([
    { text: " Hel", start_ms: 1500, end_ms: 1700, speaker: "1", confidence: 0.9 },
    { text: "lo", start_ms: 1700, end_ms: 1900, speaker: "1", language: "en" },
    { text: " <end> " },
    { text: "  there", start_ms: 1900, end_ms: 2200, speaker: "1" },
    { text: " Yes", speaker: "2" },
    { text: " " },
  ]);
  expect(utterances).toMatchObject([
    { id: "run:system:1:12", speaker: "Speaker 1", start: 66.5, end: 67.2, text: "Hello there" },
    // Without times of its own it follows what was said before it.
    { id: "run:system:1:13", speaker: "Speaker 2", start: 67.2, end: 67.2, text: "Yes" },
  ]);
  expect(utterances[0]).toMatchObject({ confidence: 0.9, language: "en", isFinal: true });
  expect(utterances[0]?.words).toHaveLength(3);
});

test("a space before a Thai phrase stays, since none stands between words", () => {
  const [first, second] = [" ผม", "ชื่อ "].flatMap((text) => read([{ text }]));
  expect([first?.text, second?.text]).toEqual([" ผม", "ชื่อ"]);
});

test("speakers are named by letters, and by numbers once these run out", () => {
  const labelOf = createSpeakerLabels();
  const labels = Array.from({ length: 53 }, (_, index) => labelOf(`${index}`));
  expect([0, 25, 26, 51, 52].map((index) => labels[index])).toEqual([
    "Speaker A",
    "Speaker Z",
    "Speaker A2",
    "Speaker Z2",
    "Speaker A3",
  ]);
  expect(labelOf("26")).toBe("Speaker A2");
});
