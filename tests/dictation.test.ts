import { afterAll, beforeAll, expect, it } from "vitest";
import { type DictationRun, startDictation } from "./harness/dictation.ts";

const SENTENCE = "the meeting starts at ten in the morning";
const SPOKEN_MS = 2600;

let run: DictationRun;
beforeAll(async () => {
  run = await startDictation({ sentence: SENTENCE });
});
afterAll(() => run?.stop());

interface HistoryEntry {
  finalText: string;
  status: string;
  hasAudio: boolean;
}

it.each(["realtime", "batch"] as const)("writes what was said, over %s", async (transport) => {
  run.cloud.script.transport = transport;
  await run.desktop.clearText();
  await run.hold(SPOKEN_MS);
  const { text } = await run.waitForText();
  expect(text.toLowerCase()).toContain("meeting starts at ten in the morning");
  const { items } = await run.tovrin.inPage<{ items: HistoryEntry[] }>(
    "main",
    "api.listHistory({})",
  );
  expect(items[0]).toMatchObject({ finalText: text, status: "success", hasAudio: true });
});
