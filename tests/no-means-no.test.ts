import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type DictationRun, startDictation, useTransport } from "./harness/dictation.ts";
import { readLiveTranscript } from "./harness/spoken-dictation.ts";
import { waitFor } from "./harness/start-shell.ts";

// Tovrin is killed right after it was told to keep nothing: no file may hold it then.

const SENTENCE = "seven yellow horses are waiting behind the old church";
const SOUND_PIECE_BYTES = 64;

let home: string;
let run: DictationRun;
beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "tovrin-nothing-left-"));
  run = await startDictation({ sentence: SENTENCE, home });
});
afterEach(async () => {
  await run?.stop().catch(() => {});
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** All that Tovrin has on the disk, with the profile of its pages and temporary files. */
const readFiles = () =>
  readdirSync(home, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile())
    .flatMap(({ parentPath, name }) => {
      try {
        return [{ name, content: readFileSync(join(parentPath, name)) }];
      } catch {
        return [];
      }
    });

/** The names of the files that hold a text, in whatever case and in either width of letters. */
function findText(text: string): string[] {
  const wanted = text.toLowerCase();
  const narrow = ({ content }: { content: Buffer }) => content.toString("latin1").toLowerCase();
  return readFiles()
    .filter((file) => narrow(file).replaceAll("\0", "").includes(wanted))
    .map(({ name }) => name);
}

const findSound = (piece: Buffer) =>
  readFiles()
    .filter(({ content }) => content.includes(piece))
    .map(({ name }) => name);

/** A loud piece of what has been kept of the voice so far. */
function readSoundPiece(): Buffer | undefined {
  for (const { name, content } of readFiles()) {
    if (!name.endsWith(".pcm")) continue;
    for (let at = content.length - (content.length % 2) - 2; at > SOUND_PIECE_BYTES; at -= 2) {
      if (Math.abs(content.readInt16LE(at)) > 3000) {
        return content.subarray(at - SOUND_PIECE_BYTES, at);
      }
    }
  }
}

/** Speaks until words and sound are on the disk; answers a piece of each. */
async function speak(): Promise<{ words: string; sound: Buffer }> {
  await run.press();
  const words = await readLiveTranscript(run);
  await waitFor("the words on the disk", () => findText(words).length > 0);
  const sound = await waitFor("the sound on the disk", readSoundPiece);
  return { words, sound };
}

async function kill(): Promise<void> {
  run.tovrin.process.kill("SIGKILL");
  await run.tovrin.exited;
}

const seePill = (phase: string) =>
  waitFor(`the pill to be ${phase}`, () =>
    run.tovrin.inPage<boolean>(
      "overlay",
      `document.querySelector(".overlay-root")?.dataset.phase === "${phase}"`,
    ),
  );

async function cancel(): Promise<void> {
  for (const key of ["Escape", "Escape"]) await run.tovrin.shell.shortcut(key);
  await seePill("idle");
  await run.release();
}

it.each([
  { what: "was canceled", refuse: cancel },
  {
    what: "was cleared",
    refuse: async () => {
      await run.release();
      const isSaved = "api.listHistory({}).then(({ total }) => total === 1)";
      await waitFor("the entry", () => run.tovrin.inPage<boolean>("main", isSaved));
      await run.tovrin.inPage("main", "api.clearHistory()");
    },
  },
  {
    what: "was canceled before a sign-out",
    refuse: async () => {
      await cancel();
      await run.tovrin.inPage("main", "api.authSignOut()");
    },
  },
])("leaves nothing on the disk of what $what", async ({ refuse }) => {
  const { words, sound } = await speak();
  await refuse();
  await kill();
  expect([findText(words), findSound(sound)]).toEqual([[], []]);
});

it("leaves no sound on the disk once none is to be saved", async () => {
  const { sound } = await speak();
  await run.tovrin.inPage(
    "main",
    `api.getConfig().then(({ app }) =>
      api.saveConfig({ app: { privacy: { ...app.privacy, persistAudio: false } } }))`,
  );
  await kill();
  expect(findSound(sound)).toEqual([]);
});

it("writes nothing down for an account that has no right to a history", async () => {
  run.cloud.script.entitlements = { historyAccess: false };
  await useTransport(run, "realtime");
  await run.press();
  const words = await readLiveTranscript(run);
  // Else they are written down once a second.
  await delay(1500);
  await kill();
  expect([findText(words), readSoundPiece()]).toEqual([[], undefined]);
});
