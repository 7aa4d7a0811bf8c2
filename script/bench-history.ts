// Measures the history database with 100,000 stored requests, each operation beside the plain
// statement that it stands for, and checks that lists leave stored audio alone.

import { copyFileSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { DatabaseSync, type SQLInputValue } from "node:sqlite";
import { buildRequestEntryRow } from "../src/main/history/history-rows.ts";
import { HistoryStore } from "../src/main/history/history-store.ts";
import { buildHistoryEntryPayload } from "../src/shared/history/history-entry-payload.ts";

const ENTRIES = 100_000;
const ENTRIES_PER_AUDIO = 10;
const AUDIO_BYTES = 40_000;
const PAGE_SIZE = 100;
/**
 * Skips 49,900 rows, which makes it the 500th page.
 */
const LATE_PAGE_OFFSET = 499 * PAGE_SIZE;
const MAX_SLOWDOWN = 1.3;

const LIST_COLUMNS = `id, request_id, mode, status, started_at, duration_ms, audio_duration_ms,
  window_info_json, final_text, original_text, error_message, warning_message, audio_mime_type,
  audio_size_bytes, screenshot_mime_type, screenshot_size_bytes`;
const SENTENCE = "Could you please send me the numbers of last week before we meet on Thursday? ";

const folder = mkdtempSync(path.join(tmpdir(), "tovrin-bench-history-"));
const storeFile = path.join(folder, "store.sqlite");
const plainFile = path.join(folder, "plain.sqlite");

/**
 * The index alone decides the content, so both databases can be given equal entries. Start times
 * lie a minute apart, texts run from one to nine sentences, and every tenth entry carries audio.
 */
function createEntry(index: number) {
  const text = `${index} ${SENTENCE.repeat(1 + (index % 9))}`;
  return buildHistoryEntryPayload({
    requestId: `voice-${index}`,
    mode: "dictation",
    startedAt: new Date(Date.UTC(2025, 0, 1) + index * 60_000).toISOString(),
    durationMs: 1800,
    audioDurationMs: 9000,
    executionMode: "cloud",
    windowInfo: { processName: "editor", title: "Notes", pid: 4711 },
    finalText: text,
    originalText: text.toLowerCase(),
    audio:
      index % ENTRIES_PER_AUDIO === 0
        ? { mimeType: "audio/webm", bytes: new Uint8Array(AUDIO_BYTES).fill(index) }
        : null,
  });
}

/**
 * Steps by ten from 100,010, so each new entry has audio and no request id repeats a stored one.
 * Each side needs a counter of its own to save the same series.
 */
function createNewEntries() {
  let index = ENTRIES;
  return () => {
    index += ENTRIES_PER_AUDIO;
    return createEntry(index);
  };
}

function insertStatement(database: DatabaseSync) {
  // Columns and named parameters both come from the keys of a built row, so the statement fits
  // whatever rows that function builds.
  const columns = Object.keys(buildRequestEntryRow(createEntry(0)));
  return database.prepare(
    `INSERT INTO request_runs (${columns.join(", ")}) VALUES (:${columns.join(", :")})`,
  );
}

/**
 * The store creates the tables, then plain inserts fill them in one transaction, which spares a
 * commit per row. The copy is made only after closing, so both sides start from the same finished
 * file.
 */
function fillDatabase(): void {
  const store = new HistoryStore(storeFile);
  store.init();
  store.close();
  const database = new DatabaseSync(storeFile);
  const insert = insertStatement(database);
  database.exec("BEGIN");
  for (let index = 0; index < ENTRIES; index += 1) {
    insert.run(buildRequestEntryRow(createEntry(index)));
  }
  database.exec("COMMIT");
  database.close();
  copyFileSync(storeFile, plainFile);
}

function openPlain(): DatabaseSync {
  const database = new DatabaseSync(plainFile);
  // Apart from the journal mode, these settings belong to a connection and not to the file, so
  // they are set at every opening.
  database.exec(`PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON;
    PRAGMA synchronous = NORMAL; PRAGMA secure_delete = ON`);
  return database;
}

function median(values: number[]): number {
  // Sorts the given array in place. With 50 values it takes the 26th, the upper of the two middle
  // ones, and an empty array gives NaN.
  return values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}

/**
 * The work must be synchronous: a returned promise would not be waited for.
 */
function timeMs(work: () => unknown): number {
  const startMs = performance.now();
  work();
  return performance.now() - startMs;
}

/** Both sides take turns, so that a busy machine slows them alike. */
function compare(name: string, runs: number, ours: () => unknown, plain: () => unknown) {
  const ourTimes: number[] = [];
  const plainTimes: number[] = [];
  for (let run = 0; run < runs; run += 1) {
    ourTimes.push(timeMs(ours));
    plainTimes.push(timeMs(plain));
  }
  const [ourMs, plainMs] = [median(ourTimes), median(plainTimes)];
  const slowdown = ourMs / plainMs;
  // The verdict uses the unrounded ratio, so 1.304 is shown as 1.3 and still fails.
  return {
    name,
    "store ms": Number(ourMs.toFixed(3)),
    "plain ms": Number(plainMs.toFixed(3)),
    slowdown: Number(slowdown.toFixed(2)),
    ok: slowdown <= MAX_SLOWDOWN,
  };
}

/** Everything that this process has read so far, from the system's own count. */
function readBytesSoFar(): number {
  // rchar counts what read calls return even when the system has it cached, so a warm file does
  // not hide a read. If the line is not found the result is NaN, and the check built on it fails.
  return Number(/^rchar: (\d+)/m.exec(readFileSync("/proc/self/io", "utf8"))?.[1]);
}

/** A fresh connection has nothing cached, so whatever a list looks at is read. */
function readPage(limit: number, offset: number) {
  const store = new HistoryStore(storeFile);
  store.init();
  // Taken after the store is open, so that opening it does not count as reading the list.
  const before = readBytesSoFar();
  const { items } = store.listEntries({ limit, offset });
  const readBytes = readBytesSoFar() - before;
  store.close();
  return { items, readBytes };
}

/** Counting and skipping cost the same for a single row; the rest is what the rows themselves cost. */
function measureListReads(offset: number) {
  const { items, readBytes } = readPage(PAGE_SIZE, offset);
  const rowBytes = readBytes - readPage(1, offset).readBytes;
  const audioBytes = items.reduce((sum, item) => sum + (item.audioSizeBytes ?? 0), 0);
  // A page without audio would prove nothing, so it fails too. With ten recordings of 40,000 bytes
  // on a page, its rows must cost less than 400,000 bytes.
  return { offset, rowBytes, audioBytes, ok: audioBytes > 0 && rowBytes < audioBytes };
}

function measureOperations() {
  const opening = compare(
    "open",
    50,
    () => {
      const store = new HistoryStore(storeFile);
      store.init();
      store.close();
    },
    () => openPlain().close(),
  );

  const store = new HistoryStore(storeFile);
  store.init();
  const plain = openPlain();
  // Prepared once, outside the timing, so the plain side is measured without compiling its SQL.
  const list = plain.prepare(
    `SELECT ${LIST_COLUMNS} FROM request_runs ORDER BY started_at DESC, id DESC LIMIT ? OFFSET ?`,
  );
  const count = plain.prepare("SELECT count(*) FROM request_runs");
  const get = plain.prepare("SELECT * FROM request_runs WHERE id = ?");
  const insert = insertStatement(plain);
  const comparePage = (name: string, runs: number, offset: number) =>
    compare(
      name,
      runs,
      () => store.listEntries({ limit: PAGE_SIZE, offset }),
      () => [list.all(PAGE_SIZE, offset), count.get()],
    );

  const nextForStore = createNewEntries();
  const nextForPlain = createNewEntries();
  // The entries run in order: the pages are timed before the saves add rows to either database.
  const results = [
    opening,
    comparePage("first page", 200, 0),
    comparePage("500th page", 30, LATE_PAGE_OFFSET),
    compare(
      "one entry with audio",
      1000,
      () => store.getEntryById(50_001),
      () => get.get(50_001 as SQLInputValue),
    ),
    compare(
      "save an entry with audio",
      1000,
      () => store.insertEntry(nextForStore()),
      () => insert.run(buildRequestEntryRow(nextForPlain())),
    ),
  ];
  store.close();
  plain.close();
  return results;
}

try {
  console.log(`Storing ${ENTRIES} requests …`);
  fillDatabase();
  const operations = measureOperations();
  console.table(operations);
  // /proc/self/io exists on Linux only; elsewhere the timings alone decide. These reads come after
  // the saves, so the first page then holds the newly saved entries.
  const reads = process.platform === "linux" ? [0, LATE_PAGE_OFFSET].map(measureListReads) : [];
  console.table(reads);
  // Setting the exit code instead of exiting lets the folder still be removed.
  if (![...operations, ...reads].every(({ ok }) => ok)) process.exitCode = 1;
} finally {
  rmSync(folder, { recursive: true });
}
