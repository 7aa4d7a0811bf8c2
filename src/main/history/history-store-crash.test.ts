/*
 * Checks that an entry whose id was returned survives a SIGKILL of the process right afterwards. A
 * child process saves entries without end and prints each id once the store has returned it; the
 * test kills it at a random moment, reopens the file and looks for the printed ids. Several
 * databases go through this side by side, each killed many times over, so later children also open
 * what earlier kills left.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { HistoryStore } from "./history-store.ts";

/**
 * Together 4 times 25, so 100 kills in a run.
 */
const DATABASES = 4;
const KILLS_PER_DATABASE = 25;
const MAX_DELAY_MS = 20;

/**
 * The child's code comes from the command line and has no location of its own, so relative imports
 * need absolute URLs, quoted as string literals.
 */
const load = (file: string) => JSON.stringify(new URL(file, import.meta.url).href);

// Names every entry on its output as soon as the store has answered, and goes on until it is killed.
const ENDLESS_SAVING = `
  import { writeSync } from "node:fs";
  import { flushCompileCache } from "node:module";
  const { HistoryStore } = await import(${load("./history-store.ts")});
  const { buildHistoryEntryPayload } = await import(
    ${load("../../shared/history/history-entry-payload.ts")});
  flushCompileCache();
  const store = new HistoryStore(process.argv[1]);
  store.init();
  const audio = { mimeType: "audio/webm", bytes: new Uint8Array(20_000).fill(7) };
  for (;;) writeSync(1, store.insertEntry(buildHistoryEntryPayload({ finalText: "text", audio })) + "\\n");`;

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), "tovrin-history-crash-"));
});
afterAll(() => rmSync(folder, { recursive: true }));

/** The ids that were answered before the process died. */
async function saveUntilKilled(file: string): Promise<number[]> {
  // With -e there is no script path, so the file arrives as process.argv[1]. The shared compile
  // cache spares later children the compiling.
  const child = spawn(process.execPath, ["--input-type=module", "-e", ENDLESS_SAVING, file], {
    stdio: ["ignore", "pipe", "inherit"],
    env: { ...process.env, NODE_COMPILE_CACHE: path.join(folder, "compiled") },
  });
  // Listens from the beginning, so that a child which dies early cannot be missed and leave the
  // test waiting.
  const closed = new Promise((resolve) => child.once("close", resolve));
  let output = "";
  const firstAnswer = new Promise<void>((resolve) => {
    child.stdout.on("data", (chunk) => {
      output += chunk;
      resolve();
    });
  });
  // Waiting for the first id puts the kill into the saving and not into the start of the child.
  await Promise.race([firstAnswer, closed]);
  await sleep(Math.random() * MAX_DELAY_MS);
  child.kill("SIGKILL");
  await closed;
  // Fails if the child ended by itself, for instance through an error.
  expect(child.signalCode).toBe("SIGKILL");
  // What follows the last line break is empty or a number cut short: "1\n2\n3" counts as 1 and 2.
  return output.split("\n").slice(0, -1).map(Number);
}

it("holds every entry that was answered as saved, however often the process is killed", async () => {
  const findLost = (file: string, ids: readonly number[]) => {
    const store = new HistoryStore(file);
    store.init();
    // The audio is filled with 7, so its last byte shows that the blob was stored to its end.
    const lost = ids.filter((id) => store.getEntryById(id)?.audioBytes?.at(-1) !== 7);
    store.close();
    return lost;
  };
  const killRepeatedly = async (_: unknown, index: number) => {
    const file = path.join(folder, `${index}.sqlite`);
    const answered: number[] = [];
    for (let kill = 0; kill < KILLS_PER_DATABASE; kill += 1) {
      const ids = await saveUntilKilled(file);
      expect(ids.length).toBeGreaterThan(0);
      expect(findLost(file, ids)).toEqual([]);
      answered.push(...ids);
    }
    // Looks once more for the ids of all rounds, since a later kill could have harmed earlier
    // entries.
    expect(findLost(file, answered)).toEqual([]);
  };
  await Promise.all(Array.from({ length: DATABASES }, killRepeatedly));
}, 120_000);
