/*
 * Checks which turns survive the limits on number, length and total size, and how roles and
 * deliveries are translated.
 */
import { expect, it } from "vitest";
import { normalizeAiV2Conversation } from "./cloud-conversation.ts";

const said = (...lengths: number[]) =>
  lengths.map((length) => ({ role: "user", text: "x".repeat(length) }));

// Limits are inclusive: two turns of 100,000 characters fill the total of 200,000, and a single
// older character no longer fits.
it.each([
  [
    "the last 40",
    said(...Array.from({ length: 45 }, () => 10)),
    Array.from({ length: 40 }, () => 10),
  ],
  ["the newest that fit", said(90_000, 90_000, 30_000), [90_000, 30_000]],
  ["as much as fits exactly", said(1, 100_000, 100_000), [100_000, 100_000]],
  ["the start of a very long one", said(100_001), [100_000]],
  ["nothing of nothing", null, []],
])("keeps %s", (_name, history, lengths) => {
  expect(normalizeAiV2Conversation(history).map(({ content }) => content.length)).toEqual(lengths);
});

it("knows who said what, and where it went", () => {
  // A user's text wins over content, an empty answer stays, and an unknown role or content that
  // isn't a string drops out.
  const turns = [
    { role: "user", text: "a", content: "b" },
    { role: "assistant", outputType: "display", content: "", errorMessage: "No answer." },
    { role: "system", content: "c" },
    { role: "assistant", content: 7 },
  ];
  expect(normalizeAiV2Conversation(turns)).toEqual([
    { role: "user", content: "a" },
    { role: "assistant", content: "", delivery: "display" },
  ]);
});
