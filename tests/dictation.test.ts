import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { WAV_HEADER_BYTES } from "../src/shared/audio/pcm-wav.ts";
import type { HistoryListItem } from "../src/shared/history/history-records.ts";
import { type DictationRun, signIn, startDictation, useTransport } from "./harness/dictation.ts";
import { dictate, readShownPhases, speakSentences } from "./harness/spoken-dictation.ts";
import { waitFor } from "./harness/start-shell.ts";

const SENTENCE = "the meeting starts at ten in the morning";

const recording = speakSentences([SENTENCE]);
let run: DictationRun;
beforeAll(async () => {
  run = await startDictation({ sentence: SENTENCE, wav: recording.wav });
});
afterAll(() => run?.stop());

const readHistory = async () =>
  (await run.tovrin.inPage<{ items: HistoryListItem[] }>("main", "api.listHistory({})")).items;

const wordsOf = (text: string) => text.toLowerCase().split(/\W+/);

it.each([
  { road: "the realtime socket", transport: "realtime", offlineMs: 0 },
  { road: "a socket that breaks in mid-sentence", transport: "realtime", offlineMs: 500 },
  { road: "one upload", transport: "batch", offlineMs: 0 },
] as const)("writes what was said, over $road", async ({ transport, offlineMs }) => {
  const { cloud, desktop, tovrin } = run;
  await useTransport(run, transport);
  await desktop.clearText();
  const entriesBefore = (await readHistory()).length;
  const uploadsBefore = cloud.received.uploads.length;

  await dictate(run, recording, () => offlineMs > 0 && cloud.dropSocketsFor(offlineMs));
  await run.waitForText();
  await waitFor("the pill to rest", async () => (await readShownPhases(run)).at(-1) === "idle");
  const [entry, ...older] = await waitFor("the history entry", async () => {
    const entries = await readHistory();
    return entries.length > entriesBefore && entries;
  });

  const { text } = await desktop.readText();
  const heard = wordsOf(text);
  const missed = wordsOf(SENTENCE).filter((word) => !heard.includes(word));
  // A busy machine drops sound, and the recogniser then guesses.
  expect(missed.length, text).toBeLessThanOrEqual(3);
  expect(await tovrin.shell.clipboardText()).toBe(`${text} `);
  expect(await readShownPhases(run)).toEqual(["starting", "recording", "processing", "idle"]);
  expect(older).toHaveLength(entriesBefore);
  // The whole field: a text that was pasted twice is not the text of the entry.
  expect(entry).toMatchObject({ finalText: text, status: "success", hasAudio: true });

  const uploads = cloud.received.uploads.slice(uploadsBefore);
  if (transport === "batch") {
    expect(uploads.map(({ mimeType }) => mimeType)).toEqual(["audio/ogg"]);
    return;
  }
  const request = cloud.realtimeRequests().at(-1);
  expect(uploads).toEqual([]);
  expect(request?.connections).toBe(offlineMs > 0 ? 2 : 1);
  const savedBytes = (entry?.audioSizeBytes ?? 0) - WAV_HEADER_BYTES;
  expect(request?.receivedSamples).toBe(savedBytes / 2);
});

it.each([
  { held: "the hotkey, for longer than a key would be stuck,", keys: ["ctrl", "super"], ms: 6500 },
  { held: "a modifier", keys: ["alt"], ms: 1500 },
])("waits with the text while $held is held", async ({ keys, ms }) => {
  const { cloud, desktop } = run;
  cloud.script.answerNext({ delayMs: 300, transcript: "Held back." });
  await desktop.clearText();
  await dictate(run, recording);
  await desktop.keyDown(...keys);
  await delay(ms);
  expect((await desktop.readText()).text).toBe("");
  await desktop.keyUp(...keys);
  expect((await run.waitForText()).text).toBe("Held back.");
  await waitFor("the pill to rest", async () => (await readShownPhases(run)).at(-1) === "idle");
});

it("stops listening when nobody would tell of the release any more", async () => {
  const { cloud, desktop, tovrin } = run;
  cloud.script.answerNext({ transcript: "Until then." });
  await desktop.clearText();
  await dictate(run, recording, () => {
    const listener = tovrin.lines.findLast((line) => line.includes('"stage":"spawned"'));
    process.kill(Number(listener?.match(/"pid":(\d+)/)?.[1]));
  });
  expect((await run.waitForText()).text).toBe("Until then.");
  await waitFor("the pill to rest", async () => (await readShownPhases(run)).at(-1) === "idle");
});

it("keeps for the history what somebody said who was signed out meanwhile", async () => {
  const { desktop, tovrin } = run;
  await desktop.clearText();
  await dictate(run, recording, () => tovrin.inPage("main", "api.authSignOut()"));
  await waitFor("the pill to rest", async () => (await readShownPhases(run)).at(-1) === "idle");
  await signIn(tovrin);
  // Not by their number: the entry of the dictation before may only come now.
  const entry = await waitFor("the history entry", async () =>
    (await readHistory()).find(({ status }) => status === "error"),
  );
  expect(entry.hasAudio).toBe(true);
  expect((await desktop.readText()).text).toBe("");
});

it("quits in the middle of a sentence", async () => {
  const { tovrin } = run;
  await dictate(run, recording, () => tovrin.process.kill("SIGTERM"));
  expect(await tovrin.exited).toBe(0);
  await tovrin.stop();
});
