/*
 * Drives the running app through its main window and compares what it shows with the rows in its
 * database and the files in its downloads folder. Both tests share one run, started once, so their
 * order matters. The first ends with an empty history, and the second counts its entries from
 * there. The second also takes the cloud away for the rest of the run, so a test that needs an
 * answer has to come before it.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type DictationRun, startDictation } from "./harness/dictation.ts";
import { clickIn, readMainWindow, seeIn } from "./harness/look-and-click.ts";
import { keepOutOfLogs } from "./harness/private-texts.ts";
import { dictate, speakSentences } from "./harness/spoken-dictation.ts";
import { waitFor } from "./harness/start-shell.ts";

const SENTENCE = "the meeting starts at ten in the morning";
/**
 * One hour, far beyond the 60 seconds the offline test waits for its failure, so the cloud can't
 * come back halfway through.
 */
const FOR_GOOD_MS = 3_600_000;

const recording = speakSentences([SENTENCE]);
let run: DictationRun;
beforeAll(async () => {
  run = await startDictation({ sentence: SENTENCE, wav: recording.wav });
});
afterAll(() => run?.stop());

/** What really lies in the file, whoever has it open. */
function readStored() {
  const { home } = run.tovrin;
  // Searching all of the home folder by the end of the name keeps this free of where the app puts
  // its data.
  const file = readdirSync(home, { recursive: true, encoding: "utf8" }).find((name) =>
    name.endsWith("history-v7.sqlite"),
  );
  const database = new DatabaseSync(join(home, file ?? ""), { readOnly: true });
  const columns = "id, final_text AS finalText, audio_blob AS audio";
  // Rows come in order of id, which lets the second test take the first as the older and the next
  // as the newest.
  const rows = database.prepare(`SELECT ${columns} FROM request_runs ORDER BY id`).all();
  database.close();
  return rows as { id: number; finalText: string; audio: Uint8Array }[];
}

const click = (name: string) => clickIn(run.tovrin, name);
const see = (text: string) => seeIn(run.tovrin, text);

/**
 * The row count is taken before speaking. Taken afterwards, it might already include the new row,
 * and the wait for a higher count would never end. The text can reach the desktop before its row
 * is stored, hence two waits.
 */
async function say(): Promise<string> {
  await run.desktop.clearText();
  const count = readStored().length;
  await dictate(run, recording);
  const { text } = await run.waitForText();
  await waitFor("the stored request", () => readStored().length > count);
  return text;
}

function readDownloads() {
  const downloads = join(run.tovrin.home, "Downloads");
  // Until something has been downloaded the folder may not exist, and readdirSync would throw.
  if (!existsSync(downloads)) return [];
  // One that is not there as a whole still has another name.
  const finished = readdirSync(downloads).filter((name) => name.startsWith("tovrin-"));
  return finished.map((name) => ({
    name,
    bytes: readFileSync(join(downloads, name)),
  }));
}

/** Whether the window has shown this text since it was asked to look out for it. */
function lookOutFor(text: string): Promise<unknown> {
  // A text that shows only briefly could slip between two polls, so the page itself checks at each
  // change and keeps the result in a global. Disconnecting at the first hit matters: a later
  // change would set hasShown back to false once the text is gone.
  return run.tovrin.inPage(
    "main",
    `new MutationObserver((_, watcher) => {
      globalThis.hasShown = document.body.innerText.includes(${JSON.stringify(text)});
      if (hasShown) watcher.disconnect();
    }).observe(document.body, { subtree: true, childList: true, characterData: true })`,
  );
}

it("looks back at what was said: its text, its sound, another try, and its end", async () => {
  await run.tovrin.inPage("main", "localStorage.clear(), location.reload()");
  await click("Exit setup");
  await see("2. Hold your shortcut");
  // This has to come before speaking, or "Done" could appear and vanish unseen.
  await lookOutFor("Done");
  const text = await say();
  await waitFor(`"Done"`, () => run.tovrin.inPage<boolean>("main", "globalThis.hasShown"));
  // querySelector takes the first list item, so the new text must stand at the top, not just
  // somewhere in the list.
  const isOnTop = `document.querySelector("#view-dictation li")?.textContent.includes(${JSON.stringify(text)})`;
  await waitFor("it among the recent requests", () => run.tovrin.inPage<boolean>("main", isOnTop));
  await click("History");
  await see(text);
  const [spoken] = readStored();
  await see(`Request #${spoken?.id}`);

  // The button's label is worked out from the stored bytes: 51,700 bytes divided by 1024 is 50.49,
  // so it must read "50 KB".
  await click(`Show audio (${Math.round((spoken?.audio.length ?? 0) / 1024)} KB)`);
  // Gives false until playback has passed 0.2 seconds, then the length. waitFor repeats it until
  // then, so a player that appears but doesn't run fails.
  const playedSeconds = `(async () => {
    const audio = document.querySelector("audio");
    await audio?.play();
    return audio?.currentTime > 0.2 && audio.duration;
  })()`;
  const lengthSeconds = await waitFor("the sound", () =>
    run.tovrin.inPage<number | false>("main", playedSeconds),
  );
  expect(lengthSeconds).toBeGreaterThan(2);
  expect(lengthSeconds).toBeLessThan(recording.durationMs / 1000 + 2);

  await click("Download audio");
  // An empty array is truthy, so the length is tested first to keep waitFor going until a file is
  // there.
  const [download] = await waitFor("the download", () => {
    const files = readDownloads();
    return files.length > 0 && files;
  });
  expect(download?.name).toMatch(/^tovrin-(transcription|dictation)-\d{8}-\d{6}\.(wav|webm|ogg)$/);
  expect(download?.bytes.equals(spoken?.audio ?? new Uint8Array())).toBe(true);

  // Differs from what was spoken, so finding it proves that the retry's answer replaced the first
  // text.
  const second = "Heard better the second time.";
  keepOutOfLogs(second);
  run.cloud.script.answerNext({ transcript: second });
  await click("Retry from audio");
  await see("Retry completed successfully.");
  await see(second);
  // toMatchObject also compares the length of arrays: a retry must rewrite its own row under the
  // same id, not add a second.
  expect(readStored()).toMatchObject([{ id: spoken?.id, finalText: second }]);

  await click("More actions");
  await click("Delete");
  await click("Delete entry");
  await see("No history entries yet");
  expect(readStored()).toEqual([]);
});

it("needs no service to look back, and loses nothing when a retry can't reach it", async () => {
  const { cloud, tovrin } = run;
  // The calls run one after the other, so texts[0] belongs to the lower id and texts[1] to the
  // newest entry.
  const texts = [await say(), await say()];
  await see("2 entries");
  cloud.goOfflineFor(FOR_GOOD_MS);
  // Cutting off the cloud raises no event in the page, so the page is told separately.
  await tovrin.inPage("main", `void dispatchEvent(new Event("offline"))`);

  await click("Dictation");
  await click("History");
  const [older, newest] = readStored();
  await see(`Request #${newest?.id}`);
  await click("Retry from audio");
  await waitFor(
    "the failure",
    async () => /offline|too long/.test(await readMainWindow(run.tovrin)),
    60_000,
  );
  // A failed retry must leave both texts as they were.
  expect(readStored().map(({ finalText }) => finalText)).toEqual(texts);

  await click("Copy Final Text");
  await waitFor("the copy", async () => (await tovrin.shell.clipboardText()) === texts[1]);
  // The first test's download still lies in the folder, so only a growing count shows a new one.
  const downloadCount = readDownloads().length;
  await click("Download audio");
  await waitFor("the download", () => readDownloads().length > downloadCount);
  await click("More actions");
  await click("Delete");
  await click("Delete entry");
  // With the newest entry gone, the window must move on to the one that is left.
  await see(`Request #${older?.id}`);
  expect(readStored()).toMatchObject([{ id: older?.id, finalText: texts[0] }]);
});
