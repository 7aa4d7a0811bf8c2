/*
 * Ends the app at awkward moments, by quitting or by a system shutdown, and then checks what the
 * history file holds or what the next start tells the user. Each test gets its own home folder,
 * which outlives the app so that a second start finds the same data. The order is the same
 * throughout: bring the app to a known point, end it, wait until it has exited, and only then
 * look.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, it } from "vitest";
import { CLOUD_PATHS } from "../src/shared/cloud/protocol.ts";
import { type DictationRun, startDictation, useTransport } from "./harness/dictation.ts";
import { readLiveTranscript } from "./harness/spoken-dictation.ts";
import { type ShellOptions, waitFor } from "./harness/start-shell.ts";
import { startTovrin } from "./harness/start-tovrin.ts";

// Whatever ends Tovrin, what was said by then is found in the history.

const HISTORY = ".config/Tovrin-Desktop-Dev/history-v7.sqlite";
const SENTENCE = "the meeting starts at ten in the morning";

let home: string;
let run: DictationRun;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "tovrin-mid-sentence-"));
});
// The app is stopped before its folder is removed, since a running one could still be writing
// there.
afterEach(async () => {
  await run?.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * The default holds only when no options are passed. The Linux case passes an empty object, which
 * sets no platform at all.
 */
async function start(options: ShellOptions = { platform: "win32" }): Promise<void> {
  run = await startDictation({ sentence: SENTENCE, home, ...options });
}

function readHistory() {
  const history = new DatabaseSync(join(home, HISTORY), { readOnly: true });
  try {
    const columns = "status, original_text AS words, error_message AS reason, audio_size_bytes";
    // Ordered by start, so the dictation begun first comes first.
    return history.prepare(`SELECT ${columns} FROM request_runs ORDER BY started_at`).all();
  } finally {
    history.close();
  }
}

/**
 * Starts a second app on the same home and the same desktop as the one that was ended, and stops
 * it even if the notice never comes.
 */
async function seeNoticeAtNextStart(): Promise<void> {
  const next = startTovrin({ home, env: run.desktop.env });
  try {
    const isTold = `document.body?.innerText.includes("Recording interrupted")`;
    // The page may only just begin to load.
    await waitFor("the notice", () => next.inPage<boolean>("overlay", isTold).catch(() => false));
  } finally {
    await next.stop();
  }
}

it.each([
  { when: "while somebody speaks", isReleased: false },
  { when: "while the text is being written", isReleased: true },
])("keeps all when closed $when, and says so at the next start", async ({ isReleased }) => {
  await start();
  // The answer takes 20 seconds, so it is still pending when the app is closed moments later.
  run.cloud.script.answerNext({ transcript: SENTENCE, content: SENTENCE, delayMs: 20_000 });
  await run.press();
  // Waiting for live words makes sure there is something to lose. The stored text may go further
  // than these words, so it only has to contain them.
  const heard = await readLiveTranscript(run);
  if (isReleased) await run.release();
  await delay(200);
  await run.tovrin.shell.quit();
  await run.tovrin.exited;
  const [entry, ...others] = readHistory();
  expect(others).toEqual([]);
  expect(entry).toMatchObject({
    status: "error",
    reason: "Tovrin was closed before this was written.",
    words: expect.stringContaining(heard),
  });
  // A missing size fails here as well, because Number(null) is 0.
  expect(Number(entry?.audio_size_bytes)).toBeGreaterThan(10_000);

  await seeNoticeAtNextStart();
});

it("says at the next start that another try was cut short", async () => {
  await start();
  await useTransport(run, "batch");
  const path = CLOUD_PATHS.audio;
  // The refused upload is what brings up the button for another try.
  run.cloud.script.refuseNext({ path, status: 503, code: "unavailable" });
  await run.hold(3000);
  const overlay = (script: string) => run.tovrin.inPage<boolean>("overlay", script);
  const retry = `document.querySelector(".overlay-toast-button")`;
  await waitFor("another try", () => overlay(`${retry} !== null`));
  run.cloud.script.answerNext({ transcript: SENTENCE, content: SENTENCE, delayMs: 20_000 });
  await overlay(`${retry}.click()`);
  // The first request is the refused one, the second the retry. Closing before the second has
  // arrived would not interrupt a retry under way.
  const isUploaded = () =>
    run.cloud.received.requests.filter((request) => request.path === path).length === 2;
  await waitFor("the upload", isUploaded);
  await run.tovrin.shell.quit();
  await run.tovrin.exited;
  await seeNoticeAtNextStart();
});

it("says that a text was not written which waited for held keys when it was closed", async () => {
  await start();
  run.cloud.script.answerNext({ transcript: SENTENCE, content: SENTENCE });
  await run.press();
  await readLiveTranscript(run);
  await run.release();
  // Pressing again straight after the release keeps the keys down, so the finished text has to
  // wait, and it also begins a second dictation. The three seconds leave time for the first answer
  // to arrive.
  await run.press();
  await delay(3000);
  await run.tovrin.shell.quit();
  await run.tovrin.exited;
  // The keys are held on the desktop, not in the app, so they are still down after it has exited.
  await run.release();
  const reason = "Tovrin was closed before this was written.";
  // Two entries, in order of start: the first has the whole sentence, while the second is held
  // only to its reason, as its words aren't fixed.
  expect(readHistory()).toEqual([
    expect.objectContaining({ reason, words: SENTENCE }),
    expect.objectContaining({ reason }),
  ]);
});

it.each([
  { system: "Windows", options: { platform: "win32" }, end: "endSession" },
  { system: "Linux", options: {}, end: "shutDown" },
] as const)(
  "keeps what is being said when $system shuts down",
  async ({ system, options, end }) => {
    await start(options);
    await run.press();
    const heard = await readLiveTranscript(run);
    await run.tovrin.shell[end]();
    // Exit code 0 means that the app ended by itself after saving, rather than being killed for
    // taking too long.
    expect(await run.tovrin.exited, `${system} had to end it`).toBe(0);
    expect(readHistory()).toMatchObject([{ words: expect.stringContaining(heard) }]);
  },
);

it("waits for a text that is all that will be left when Windows shuts down", async () => {
  await start();
  await useTransport(run, "batch");
  // With audio not kept, the text is the only trace of the dictation, so the app has to hold out
  // for the answer.
  await run.tovrin.inPage("main", "api.saveConfig({ app: { privacy: { persistAudio: false } } })");
  run.cloud.script.answerNext({ transcript: SENTENCE, content: SENTENCE, delayMs: 1500 });
  await run.hold(3000);
  const isUploaded = () =>
    run.cloud.received.requests.some(({ path }) => path === CLOUD_PATHS.audio);
  // The system ends the session only once the audio is uploaded, while the answer is still up to
  // 1.5 seconds away.
  await waitFor("the upload", isUploaded);
  await run.tovrin.shell.endSession();
  expect(await run.tovrin.exited, "Windows had to end it").toBe(0);
  // The full sentence shows that the answer was awaited, and the null size that no audio was
  // stored in its place.
  expect(readHistory()).toMatchObject([{ words: SENTENCE, audio_size_bytes: null }]);
});
