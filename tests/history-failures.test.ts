/*
 * Speaks dictations to the built application while its history can't be written, opened or locked,
 * or while its processes are killed, and then reads the SQLite file directly to see what was kept.
 * The tests share `run`, and the last one also `next`, a second start on the same home;
 * `afterEach` stops both. A full disk is acted out by a file size limit on the running process, so
 * it has to be started before `fillDisk` or `makeRoom` is called. Tests that make their own home
 * folder also remove it.
 */
import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, rmdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { promisify } from "node:util";
import { afterEach, expect, it } from "vitest";
import { CLOUD_PATHS } from "../src/shared/cloud/protocol.ts";
import { type DictationRun, startDictation, useTransport } from "./harness/dictation.ts";
import { clickIn, seeIn } from "./harness/look-and-click.ts";
import { dictate, readLiveTranscript, speakSentences } from "./harness/spoken-dictation.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin, type TovrinRun } from "./harness/start-tovrin.ts";

const SENTENCE = "the meeting starts at ten in the morning";
const HISTORY = ".config/Tovrin-Desktop-Dev/history-v7.sqlite";

/**
 * Spoken once for all tests: the microphone gets its WAV, and `dictate` holds the hotkey for its
 * length.
 */
const recording = speakSentences([SENTENCE]);
const runCommand = promisify(execFile);
let run: DictationRun;
let next: TovrinRun | undefined;
afterEach(async () => {
  // `next` uses the desktop of `run`, so it has to end first.
  await next?.stop();
  await run?.stop();
});

const start = (home?: string) =>
  startDictation({ sentence: SENTENCE, wav: recording.wav, ...(home ? { home } : {}) });

/** Files can't grow any more, as on a full disk. */
const fillDisk = () => limitFiles("0");
const makeRoom = () => limitFiles("unlimited");
/**
 * The colon after the number sets the soft limit alone. The hard limit stays as it is, and without
 * it `makeRoom` could not raise the soft one again without special rights.
 */
const limitFiles = (bytes: string) =>
  runCommand("prlimit", ["--pid", `${run.tovrin.process.pid}`, `--fsize=${bytes}:`]);

/**
 * Opened read-only, so looking never creates or changes the file, and with up to 2 seconds of
 * patience for a lock. A missing file or table throws, which also ends a `waitFor` around it.
 */
function readStored(home = run.tovrin.home) {
  const database = new DatabaseSync(join(home, HISTORY), { readOnly: true, timeout: 2000 });
  const columns = "final_text AS finalText, status, length(audio_blob) AS audioSize";
  const rows = database.prepare(`SELECT ${columns} FROM request_runs ORDER BY id`).all();
  database.close();
  return rows as { finalText: string; status: string; audioSize: number }[];
}

/**
 * The field is emptied first, so that the text found afterwards comes from this dictation and not
 * from the one before.
 */
async function say(inTheMiddle?: () => void): Promise<string> {
  await run.desktop.clearText();
  await dictate(run, recording, inTheMiddle);
  return (await run.waitForText()).text;
}

const readOverlay = () => run.tovrin.inPage<string>("overlay", "document.body.innerText");

it("saves what was said on a full disk as soon as there is room", async () => {
  run = await start();
  await useTransport(run, "batch");
  // `dictate` doesn't wait for its callback, so the limit sets in while the second half of the
  // sentence plays.
  const first = await say(() => void fillDisk());
  await waitFor("the warning", async () => (await readOverlay()).includes("History sync warning"));
  // The cloud refuses the second recording, which leaves an entry with sound but without text.
  // That is the empty string expected below.
  run.cloud.script.refuseNext({ path: CLOUD_PATHS.audio, status: 503, code: "unavailable" });
  // Not `say`, which would wait for a text that never comes.
  await dictate(run, recording);
  await waitFor("the failure", async () => (await readOverlay()).includes("Retry"));
  // Neither dictation has reached the file yet; both have to be held elsewhere until there is
  // room.
  expect(readStored()).toEqual([]);

  await makeRoom();
  await waitFor("every word", () => readStored().length === 2);
  const texts = readStored().map(({ finalText }) => finalText);
  // Sorted, because either of the two may be saved first; the empty text then leads.
  expect(texts.toSorted()).toEqual(["", first]);
  expect(readStored().every(({ audioSize }) => audioSize > 0)).toBe(true);
});

it("keeps what was being said on a full disk when the engine's page is killed as well", async () => {
  run = await start();
  // Full before the hotkey goes down, so nothing of this dictation can have been written when the
  // page dies.
  await fillDisk();
  await run.press();
  const heard = await readLiveTranscript(run);
  await run.tovrin.shell.crash((await run.tovrin.window("engine")).id);
  await waitFor("the toast", async () => (await readOverlay()).includes("Recording interrupted"));
  await run.release();
  await makeRoom();
  await waitFor("the entry", () => readStored().length === 1);
  // `heard` is just the first ten letters of the live transcript, and more may have been
  // recognised before the crash.
  const finalText = expect.stringContaining(heard);
  expect(readStored()).toMatchObject([
    { finalText, status: "error", audioSize: expect.any(Number) },
  ]);
});

it("opens a history that something was in the way of, without a new start", async () => {
  const home = mkdtempSync(join(tmpdir(), "tovrin-test-"));
  // A folder in the place of the file: SQLite can't open it, and `rmdirSync` can take it away
  // again as long as it is empty.
  mkdirSync(join(home, HISTORY), { recursive: true });
  run = await start(home);
  await clickIn(run.tovrin, "History");
  await seeIn(run.tovrin, "The history's file can't be opened.");
  rmdirSync(join(home, HISTORY));
  await clickIn(run.tovrin, "Retry");
  await seeIn(run.tovrin, "No history entries yet");
  // Spoken while the tab is open, so the new entry has to appear there by itself.
  await seeIn(run.tovrin, await say());

  const other = new DatabaseSync(join(home, HISTORY));
  // Takes the write lock but changes nothing. Others can still read, so `readStored` works
  // meanwhile, but the application can't save.
  other.exec("BEGIN IMMEDIATE");
  await say();
  // The lock outlasts the dictation by a second, and closing gives it up. Saving has to be tried
  // again until then, without a warning.
  setTimeout(() => other.close(), 1000);
  await waitFor("both", () => readStored().length === 2);
  expect(await readOverlay()).not.toContain("History sync warning");
  await run.stop();
  rmSync(home, { recursive: true });
});

it("finds the words of a dictation again after its page or all of Tovrin was killed", async () => {
  const home = mkdtempSync(join(tmpdir(), "tovrin-test-"));
  run = await start(home);
  const speakUntilItIsRead = async () => {
    await run.press();
    const heard = await readLiveTranscript(run);
    // They are written down once a second.
    await new Promise((resolve) => setTimeout(resolve, 1500));
    return heard;
  };
  const readWords = () => {
    const database = new DatabaseSync(join(home, HISTORY), { readOnly: true, timeout: 2000 });
    const rows = database.prepare("SELECT original_text AS words FROM request_runs").all();
    database.close();
    return rows.map(({ words }) => String(words));
  };
  const first = await speakUntilItIsRead();
  // The same array is looked at again after the crash; its growth beyond `sessionCount` shows that
  // a new engine has connected.
  const { sessions } = run.cloud.received;
  const sessionCount = sessions.length;
  await run.tovrin.shell.crash((await run.tovrin.window("engine")).id);
  await waitFor("the words", () => readWords().length === 1, 60_000);
  await waitFor("word of them", async () =>
    (await readOverlay()).includes("What you said until then is in the history."),
  );
  await run.release();
  // Speaking before the engine is back would lose the beginning of the second dictation.
  await waitFor("the engine to be back", () => sessions.length > sessionCount, 60_000);
  const second = await speakUntilItIsRead();
  run.tovrin.process.kill("SIGKILL");
  await run.tovrin.exited;
  // Clears away what the killed process left running. Such leftovers make `stop` fail, which is
  // expected here.
  await run.tovrin.stop().catch(() => {});

  // Without a display, its missing hotkeys would be told first.
  next = startTovrin({ home, env: run.desktop.env });
  // One entry is from the crashed page; the other can only come from what was on disk when the
  // whole application was killed.
  await waitFor("the words", () => readWords().length === 2);
  expect(readWords()).toEqual([first, second].map((heard) => expect.stringContaining(heard)));
  // Far more than a file header, so the sound itself was kept along with the words.
  for (const { audioSize } of readStored(home)) expect(audioSize).toBeGreaterThan(50_000);
  const isTold = `document.body?.innerText.includes("Tovrin ended before")`;
  // The page may only just begin to load.
  const lookAtOverlay = () => next?.inPage<boolean>("overlay", isTold).catch(() => false);
  // A page that isn't ready makes `inPage` fail. Turned into false, that means another try instead
  // of the end of the wait.
  await waitFor("word of it", lookAtOverlay);
  await next.stop();
  await run.stop().catch(() => {});
  rmSync(home, { recursive: true });
});
