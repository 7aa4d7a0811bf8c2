/*
 * Tests the history store against real SQLite files, with a new folder and store for each test.
 * Besides the returned values the tests look at what lies on the disk: they search the raw bytes
 * of the files for deleted text, and use further connections to read along, to add triggers that
 * make a delete fail, or to take a file back to an older form. Work that the store goes on with
 * after a call has returned is awaited by polling. The cases cover requests, meetings and their
 * drafts, change notices, pruning, activity and the opening of old or damaged files.
 */
import {
  copyFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { buildHistoryEntryPayload as entryWith } from "../../shared/history/history-entry-payload.ts";
import { historyChanged } from "./history-changed.ts";
import { HistoryStore } from "./history-store.ts";

let folder: string;
let file: string;
let store: HistoryStore;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), "tovrin-history-"));
  file = path.join(folder, "history-v7.sqlite");
  store = new HistoryStore(file);
  store.init();
});

afterEach(() => {
  // Some tests have closed the store by now, so close has to bear being called again.
  store.close();
  rmSync(folder, { recursive: true });
});

const bytes = (...values: number[]) => Uint8Array.from(values);
/**
 * Day 1 gives 2026-01-01T10:00:00.000Z. The padding keeps the width fixed, so the texts sort like
 * the times.
 */
const startedAt = (day: number) => `2026-01-${String(day).padStart(2, "0")}T10:00:00.000Z`;

/** As if the disk were that slow. */
function endTurnsAfterEachRow() {
  // Each reading of the clock is a second later than the one before, which uses up the time
  // allowed for a turn after a single row.
  let nowMs = 0;
  return vi.spyOn(performance, "now").mockImplementation(() => (nowMs += 1000));
}

describe("requests", () => {
  it("come back as they were saved, and lists leave the media out", () => {
    // The blanks around the id and the fraction of the duration are there to be dropped: " r-1 "
    // is stored as "r-1" and 1234.9 as 1234.
    const id = store.insertEntry(
      entryWith({
        requestId: " r-1 ",
        mode: "copilot",
        status: "warning",
        startedAt: startedAt(1),
        durationMs: 1234.9,
        audioDurationMs: 900,
        executionMode: "cloud",
        windowInfo: { processName: "editor", title: "a.txt", pid: 7 },
        finalText: "answer",
        originalText: "question",
        warningMessage: "slow",
        audio: { mimeType: "audio/ogg", bytes: bytes(1, 2, 3) },
        screenshot: { mimeType: "image/png", bytes: bytes(4) },
      }),
    );
    // The execution mode comes back inside the window JSON, behind the window's own fields.
    const listed = {
      id,
      requestId: "r-1",
      mode: "copilot",
      status: "warning",
      startedAt: startedAt(1),
      durationMs: 1234,
      audioDurationMs: 900,
      windowInfoJson: '{"processName":"editor","title":"a.txt","pid":7,"executionMode":"cloud"}',
      finalText: "answer",
      originalText: "question",
      errorMessage: "",
      warningMessage: "slow",
      audioMimeType: "audio/ogg",
      audioSizeBytes: 3,
      hasAudio: true,
      screenshotMimeType: "image/png",
      screenshotSizeBytes: 1,
      hasScreenshot: true,
    };
    // The strict comparison fails on additional fields, so bytes that slipped into a list would be
    // noticed.
    expect(store.listEntries()).toStrictEqual({ items: [listed], total: 1 });
    // A fractional id is floored and still finds the row.
    expect(store.getEntryById(id + 0.7)).toStrictEqual({
      ...listed,
      audioBytes: bytes(1, 2, 3),
      screenshotBytes: bytes(4),
    });
  });

  it("leave the memory once they are saved", () => {
    const megabytes = (count: number) => count * 1024 * 1024;
    const audio = { mimeType: "audio/ogg", bytes: new Uint8Array(megabytes(40)).fill(1) };
    // Measured after the audio is allocated and filled, so that the input itself does not count.
    const beforeBytes = process.memoryUsage.rss();
    const id = store.insertEntry(entryWith({ mode: "dictation", audio }));
    store.updateEntryById(id, entryWith({ mode: "dictation", audio }));
    // The same 40 MB are bound twice, by the insert and by the update. Growth below 30 MB means
    // that not even one copy has stayed behind.
    expect(process.memoryUsage.rss() - beforeBytes).toBeLessThan(megabytes(30));
    expect(store.listEntries()).toMatchObject({ items: [{ id, hasAudio: true }], total: 1 });
  });

  it("take defaults where a record says nothing usable", () => {
    // Neither the mode nor the status is a known one, and a duration cannot be negative.
    const id = store.insertEntry(entryWith({ mode: "poem", status: "fine", durationMs: -5 }));
    expect(store.getEntryById(id)).toMatchObject({
      requestId: expect.stringMatching(/^[\da-f-]{36}$/),
      mode: "transcription",
      status: "success",
      durationMs: 0,
      audioDurationMs: null,
      windowInfoJson: '{"executionMode":""}',
      audioBytes: null,
    });
  });

  it("are listed newest first, in pages, also with numbers that are out of range", () => {
    // The rows get ids 1, 2 and 3, of which 1 and 3 share a start. The huge duration has to be cut
    // down when it is saved, or else reading the list would throw.
    for (const day of [2, 1, 2]) {
      store.insertEntry(entryWith({ startedAt: startedAt(day), durationMs: Number.MAX_VALUE }));
    }
    const idsOf = (params: object) => store.listEntries(params).items.map(({ id }) => id);
    // For equal starts the higher id comes first, hence 3 before 1. The limit falls back to the
    // default and the offset to 0.
    expect(idsOf({ limit: Number.NaN, offset: -1 })).toEqual([3, 1, 2]);
    // Floored to one row after skipping one, which is the second of 3, 1, 2.
    expect(idsOf({ limit: 1.9, offset: 1.2 })).toEqual([1]);
    expect(idsOf({ limit: 10, offset: Number.MAX_VALUE })).toEqual([]);
  });

  it("keep the first of two with the same id", () => {
    const first = store.insertEntry(entryWith({ requestId: "same", finalText: "first" }));
    const other = store.insertEntry(entryWith({ requestId: "other" }));
    expect(() => store.insertEntry(entryWith({ requestId: "same" }))).toThrow(/UNIQUE/);
    // An update can run into the id of another row just as an insert can, and must leave both rows
    // as they were.
    expect(() => store.updateEntryById(other, entryWith({ requestId: "same" }))).toThrow(/UNIQUE/);
    expect(store.getEntryById(first)?.finalText).toBe("first");
  });

  it("are replaced whole by an update", () => {
    // Has an error and audio that the update does not mention, to show that omitted fields are
    // cleared and not kept.
    const id = store.insertEntry(
      entryWith({ requestId: "old", errorMessage: "x", audio: { bytes: [1] } }),
    );
    expect(store.updateEntryById(id, entryWith({ requestId: "new", finalText: "text" }))).toBe(1);
    expect(store.getEntryById(id)).toMatchObject({
      requestId: "new",
      finalText: "text",
      errorMessage: "",
      audioBytes: null,
    });
    // One id without a row, two outside the range and two that are no number; the calls answer 0
    // or null and do not throw.
    for (const missing of [id + 1, 0, -1, "x", Number.NaN]) {
      expect(store.updateEntryById(missing, entryWith({}))).toBe(0);
      expect(store.deleteEntryById(missing)).toBe(0);
      expect(store.getEntryById(missing)).toBeNull();
    }
  });

  it("are deleted in turns, of which a failure undoes none and the log keeps nothing", async () => {
    const clock = endTurnsAfterEachRow();
    const insertThree = () =>
      [1, 2, 3].map((day) => store.insertEntry(entryWith({ startedAt: startedAt(day) })));
    insertThree();
    const pruning = store.pruneOlderThan(startedAt(5));
    // Read before the promise is awaited: the first turn runs within the call itself and has
    // removed one of the three rows.
    expect(store.listEntries().total).toBe(2);
    expect(await pruning).toEqual({ requests: 3, meetings: 0, drafts: 0 });

    insertThree();
    const other = new DatabaseSync(file);
    // Lets the first delete pass, when three rows are counted, and stops the second, when two are
    // left. The trigger is stored in the file, so it also applies to the store's own connection.
    other.exec(`CREATE TRIGGER full BEFORE DELETE ON request_runs
      WHEN (SELECT count(*) FROM request_runs) = 2 BEGIN SELECT RAISE(ABORT, 'full'); END`);
    other.close();
    await expect(store.pruneOlderThan(startedAt(5))).rejects.toThrow("full");
    // One row is gone although the pruning failed, because its turn had already been committed.
    expect(store.listEntries().total).toBe(2);
    // The write-ahead log would still hold the deleted content, so it must be emptied after a
    // failure too.
    expect(statSync(`${file}-wal`).size).toBe(0);
    clock.mockRestore();
  });

  it("are gone for everybody as soon as they are cleared, and their ids with them", () => {
    for (const day of [1, 2, 3]) store.insertEntry(entryWith({ startedAt: startedAt(day) }));
    expect(store.clearAllEntries()).toBe(3);
    expect(store.listEntries()).toEqual({ items: [], total: 0 });
    // Ids go on after 3. Starting again at 1 would let an old id, still held by a page, point to a
    // new entry.
    expect(store.insertEntry(entryWith({ requestId: "kept" }))).toBe(4);
    // Clearing meetings finds none and leaves the new request alone, as the list further down
    // shows.
    expect(store.clearAllMeetingEntries()).toBe(0);
    store.close();
    // Opening the file again must neither bring the cleared entries back nor take along the one
    // that was saved after the clearing.
    store.init();
    expect(store.listEntries()).toMatchObject({ items: [{ id: 4, requestId: "kept" }], total: 1 });
  });

  it("leave no trace on the disk once they are deleted, and take no room there", async () => {
    // Searches the raw bytes of the files, the write-ahead log included, since SQL no longer shows
    // what free pages still contain.
    const onDisk = (name: string) =>
      readFileSync(path.join(folder, name)).includes("my PIN is 4711");
    const findTraces = () => readdirSync(folder).filter(onDisk);
    const text = "my PIN is 4711 ".repeat(1000);
    const id = store.insertEntry(entryWith({ finalText: text }));
    store.insertEntry(
      entryWith({ originalText: text, audio: { bytes: new Uint8Array(2_000_000) } }),
    );
    // Shows that the search does find the text while it is stored; without this the empty result
    // below would prove nothing.
    expect(findTraces()).not.toEqual([]);
    store.deleteEntryById(id);
    store.clearAllEntries();
    // As if the application were killed here: its next run goes on.
    const killed = path.join(folder, "killed.sqlite");
    // Recently committed changes may still be in the log alone, so the copy needs both files.
    for (const part of ["", "-wal"]) copyFileSync(file + part, killed + part);
    const next = new HistoryStore(killed);
    next.init();
    expect(next.listEntries().total).toBe(0);
    // The copies lie in the same folder, so this waits until the first store and the one reopened
    // after the kill have both wiped their files.
    await vi.waitFor(() => expect(findTraces()).toEqual([]));
    // The audio alone took 2,000,000 bytes, so the file must really have shrunk; overwriting the
    // content would not be enough.
    await vi.waitFor(() => expect(statSync(file).size).toBeLessThan(500_000));
    next.close();
  });
});

it("wipes what was deleted as soon as no backup reads the file any more", async () => {
  const [read, other] = [1, 2].map((day) =>
    store.insertEntry(entryWith({ finalText: "my PIN is 4711", startedAt: startedAt(day) })),
  );
  const findTraces = () =>
    readdirSync(folder).filter((name) => readFileSync(path.join(folder, name)).includes("4711"));
  const backup = new DatabaseSync(file, { readOnly: true });
  // BEGIN alone does not yet fix a snapshot, the SELECT does. From then on SQLite has to keep the
  // old pages for this reader.
  backup.exec("BEGIN; SELECT * FROM request_runs");
  // The open backup must not hold up the deleting itself, just the wiping.
  expect([store.deleteEntryById(read), store.deleteEntryById(other)]).toEqual([1, 1]);
  // The text is still there for the backup to read, so the wiping below cannot have happened
  // earlier.
  expect(findTraces()).not.toEqual([]);
  // Ends the read transaction, after which the store has to finish by itself, without a further
  // call.
  backup.close();
  await vi.waitFor(() => expect(findTraces()).toEqual([]));
});

// After the disk has room again, the first case leaves the running store to try once more, and the
// second expects close to finish the work.
it.each([
  ["while it runs", () => {}],
  ["at the quit", () => store.close()],
])("wipes %s what a full disk has left of a cleared history", async (_when, goOn) => {
  const warning = vi.spyOn(console, "warn").mockReturnValue();
  store.insertEntry(entryWith({ finalText: "my PIN is 4711" }));
  const disk = new DatabaseSync(file);
  // Stands in for the full disk: from here on deleting a row of request_runs fails.
  disk.exec(`CREATE TRIGGER full BEFORE DELETE ON request_runs
    BEGIN SELECT RAISE(ABORT, 'full'); END`);
  // The clearing counts as done for the caller even though the rows cannot be removed yet.
  expect(store.clearAllEntries()).toBe(1);
  // Waits until the removal has been tried and has failed, so that lifting the obstacle is what
  // makes the difference.
  await vi.waitFor(() => expect(warning).toHaveBeenLastCalledWith(expect.any(String), "full"));
  warning.mockRestore();
  disk.exec("DROP TRIGGER full");
  disk.close();
  goOn();
  await vi.waitFor(() => expect(readFileSync(file).includes("4711")).toBe(false));
});

describe("meetings", () => {
  const utterance = {
    id: "u",
    speaker: "You",
    start: 0,
    end: 1,
    text: "hi",
    words: [],
    isFinal: true,
  };

  it("turn from a draft into a saved meeting, once", () => {
    // Gives the draft a capture mode that the next call omits. The result below has "both", so a
    // second upsert replaces the draft and does not merge into it.
    store.upsertMeetingDraft({ requestId: "m", captureMode: "microphone" });
    const draft = store.upsertMeetingDraft({
      requestId: "m",
      executionMode: "local",
      startedAt: startedAt(1),
      updatedAt: startedAt(2),
      durationMs: 5000,
      utterances: [utterance],
      speakerNames: { You: "Anna" },
      status: "recording",
    });
    expect(draft).toStrictEqual({
      requestId: "m",
      executionMode: "local",
      captureMode: "both",
      startedAt: startedAt(1),
      updatedAt: startedAt(2),
      durationMs: 5000,
      utterances: [utterance],
      speakerNames: { You: "Anna" },
      diagnostics: null,
      status: "recording",
      errorMessage: "",
    });

    // Each field tries another rule: the mode yields to the draft's "local", the empty names
    // replace Anna, and the null utterances fall back to those of the draft.
    const payload = { executionMode: "cloud", finalText: "hi", speakerNames: {}, utterances: null };
    const saved = store.finalizeMeetingDraft("m", payload);
    expect(saved).toMatchObject({
      executionMode: "local",
      startedAt: startedAt(1),
      durationMs: 5000,
      finalText: "hi",
      utterancesJson: JSON.stringify([utterance]),
      speakerNamesJson: "{}",
      modelUsed: "",
      micAudioBytes: null,
    });
    expect(store.getLatestMeetingDraft()).toBeNull();
    // The draft is gone by now, so a repeated call returns the saved meeting unchanged and ignores
    // the new text.
    expect(store.finalizeMeetingDraft("m", { finalText: "again" })).toStrictEqual(saved);
    expect(store.finalizeMeetingDraft("unknown", {})).toBeNull();
  });

  it("keep their audio and their start when they are saved a second time", () => {
    // The audio is present but has no bytes, and the duration is negative with a fraction, which
    // is rounded down to -2.
    const id = store.insertMeetingEntry({
      requestId: "m",
      startedAt: startedAt(1),
      durationMs: -1.5,
      micAudio: { bytes: bytes() },
    });
    // Presence depends on a stored blob and not on its length, so empty audio counts as audio.
    expect(store.listMeetingEntries().items[0]).toMatchObject({
      durationMs: -2,
      hasMicAudio: true,
      hasSystemAudio: false,
    });
    // A draft with the id of a meeting that is already saved and with a later start. Finalizing it
    // updates the existing row, whose id, start and audio stay, and changes the text.
    store.upsertMeetingDraft({ requestId: "m", startedAt: startedAt(9) });
    expect(store.finalizeMeetingDraft("m", { finalText: "second" })).toMatchObject({
      id,
      startedAt: startedAt(1),
      finalText: "second",
      micAudioBytes: bytes(),
    });
  });

  it("keep the draft when saving fails", () => {
    store.upsertMeetingDraft({ requestId: "m" });
    const other = new DatabaseSync(file);
    // Fails at the removal of the draft, a step of the finalizing that goes together with the
    // saving of the meeting.
    other.exec(
      "CREATE TRIGGER full BEFORE DELETE ON meeting_drafts BEGIN SELECT RAISE(ABORT, 'full'); END",
    );
    other.close();
    expect(() => store.finalizeMeetingDraft("m", {})).toThrow("full");
    expect(store.getMeetingDraft("m")).not.toBeNull();
    // The meeting must not remain either: both steps take effect together or not at all.
    expect(store.listMeetingEntries()).toEqual({ items: [], total: 0 });
  });

  it("grow while they run, and leave nothing behind when their draft goes", async () => {
    const extend = (keptCount: number, ...utterances: string[]) =>
      store.extendMeetingDraft({ requestId: "m", keptCount, utterances });
    // The kept count says how many utterances from the beginning stay; what follows them is
    // replaced. Here nothing is kept and two are added.
    extend(0, "one", "tow");
    // Reading all of it takes longer with every word.
    const read = vi.spyOn(JSON, "parse");
    // Keeps "one" and puts two new utterances in the place of "tow", which gives one, two, three.
    extend(1, "two", "three");
    // The extension is stored without parsing the utterances so far; they are put together when
    // the draft is read.
    expect(read).not.toHaveBeenCalled();
    read.mockRestore();
    expect(store.getLatestMeetingDraft()).toMatchObject({ utterances: ["one", "two", "three"] });
    // A whole draft takes the place of the earlier extensions, so the next one counts from "whole"
    // alone.
    store.upsertMeetingDraft({ requestId: "m", utterances: ["whole"], status: "recoverable" });
    extend(1, "more");
    expect(store.getMeetingDraft("m")?.utterances).toEqual(["whole", "more"]);
    expect(store.discardMeetingDraft("m")).toBe(1);
    // Keeping one utterance assumes a draft that has one. Starting a new draft here would silently
    // lose the beginning of the meeting.
    expect(() => extend(1, "the rest")).toThrow("The beginning of this meeting draft is gone.");
    // With nothing to keep, a missing draft is simply begun. That it comes out empty shows that
    // the extensions went with the discarded one.
    extend(0);
    expect(store.getMeetingDraft("m")?.utterances).toEqual([]);
  });

  it("need a request id for a draft", () => {
    // A blank id counts as missing, whereas a finished meeting without one gets a random id.
    expect(() => store.upsertMeetingDraft({ requestId: " " })).toThrow(
      "Meeting draft request id is required.",
    );
  });
});

it("tells of each thing that is saved or pruned, and of nothing else", async () => {
  const changes: string[] = [];
  const stop = historyChanged.subscribe((kind) => changes.push(kind));
  const id = store.insertEntry(entryWith({ requestId: "r-1" }));
  expect(() => store.insertEntry(entryWith({ requestId: "r-1" }))).toThrow("UNIQUE");
  store.updateEntryById(id, entryWith({ requestId: "retry-r-1" }));
  store.updateEntryById(id + 1, entryWith({ requestId: "gone" }));
  store.upsertMeetingDraft({ requestId: "m-1" });
  // From the insert and the first update. The refused duplicate, the update of a missing row and
  // the draft report nothing.
  expect(changes).toEqual(["requests", "requests"]);
  // The meeting is still a draft here, so naming its speakers is no change to the history.
  store.nameMeetingSpeakers("m-1", { speakerNames: { You: "Anna" } });
  store.finalizeMeetingDraft("m-1", {});
  store.finalizeMeetingDraft("m-1", {});
  // Two finalizing calls bring one notice, since the second saves nothing. The splice also takes
  // it out of the list, so that the next check starts at the same place.
  expect(changes.splice(2)).toEqual(["meetings"]);
  // The same call as above, but now for a saved meeting, and therefore reported.
  store.nameMeetingSpeakers("m-1", { speakerNames: { You: "Anna" } });
  expect(changes.slice(2)).toEqual(["meetings"]);
  // Nothing is older than this date, so no notice follows; the later date then removes a request
  // and the meeting and reports each kind once.
  await store.pruneOlderThan(startedAt(1));
  await store.pruneOlderThan("2100-01-01T00:00:00.000Z");
  // The subscription belongs to the module and not to this store, so it would go on listening in
  // the tests that follow.
  stop();
  expect(changes.slice(3)).toEqual(["requests", "meetings"]);
});

it("prunes what is old, but no draft of a meeting that may still run", async () => {
  for (const day of [1, 9]) {
    store.insertEntry(entryWith({ startedAt: startedAt(day) }));
    // Both meetings start on day 1 and differ in their creation. That one of them is pruned shows
    // that the creation decides, not the start.
    store.insertMeetingEntry({ startedAt: startedAt(1), createdAt: startedAt(day) });
    for (const status of ["recording", "finalizing", "recoverable", "failed"]) {
      store.upsertMeetingDraft({
        requestId: `${day}-${status}`,
        status,
        updatedAt: startedAt(day),
      });
    }
  }
  expect(await store.pruneOlderThan("")).toEqual({ requests: 0, meetings: 0, drafts: 0 });
  // Of the eight drafts the four from day 1 are old enough, and of these the recoverable and the
  // failed one go, while recording and finalizing ones stay.
  expect(await store.pruneOlderThan(startedAt(5))).toEqual({ requests: 1, meetings: 1, drafts: 2 });
  expect(store.getMeetingDraft("1-recording")).not.toBeNull();
});

it("counts as activity what brought a text and no error", () => {
  // Blank means made of spaces alone: a line break counts as text and a tab as an error, but an
  // error of two spaces counts as none. So the first two entries pass and the other three do not.
  const entries = [
    { requestId: "line break", finalText: "\n", errorMessage: "  " },
    { requestId: "early", finalText: "a", startedAt: startedAt(1), mode: "dictation" },
    { requestId: "spaces", finalText: "  " },
    { requestId: "tab", finalText: "a", errorMessage: "\t" },
    { requestId: "failed", finalText: "a", status: "error" },
  ];
  // The spread comes last, so the entry named "early" keeps its own start.
  for (const entry of entries) store.insertEntry(entryWith({ startedAt: startedAt(2), ...entry }));
  // Has a text and no error, yet is missing from the result below, where the local meeting
  // appears.
  store.insertMeetingEntry({ requestId: "cloud", finalText: "a" });
  store.insertMeetingEntry({
    requestId: "local",
    finalText: "a",
    executionMode: "local",
    startedAt: startedAt(3),
    durationMs: 60_000,
  });
  const meeting = { mode: "meeting", startedAt: startedAt(3), audioDurationMs: 60_000 };
  // Requests come in the order they were saved, not by their start, and the meeting follows them
  // with its duration given as the audio length.
  expect([...store.readActivity()]).toMatchObject([
    { finalText: "\n" },
    { finalText: "a", mode: "dictation" },
    { finalText: "a", ...meeting },
  ]);
});

describe("opening", () => {
  it("takes a file from before audio lengths were kept", () => {
    store.close();
    const older = new DatabaseSync(file);
    // Takes the new file back to the older form: without the column, with one row from that time,
    // and with a table that is no longer used.
    older.exec(`ALTER TABLE request_runs DROP COLUMN audio_duration_ms;
      INSERT INTO request_runs (request_id, mode, status, started_at, duration_ms)
      VALUES ('old', 'dictation', 'success', '2026', 1);
      CREATE TABLE voice_telemetry_outbox (id INTEGER)`);
    older.close();
    store.init();
    // The row is kept, and its audio length reads as null because nobody recorded it.
    expect(store.getEntryById(1)).toMatchObject({ requestId: "old", audioDurationMs: null });
    store.close();
    const reopened = new DatabaseSync(file);
    // The unused table must be gone from the file, which is checked through a connection of its
    // own.
    expect(
      reopened.prepare("SELECT name FROM sqlite_schema WHERE name LIKE 'voice%'").all(),
    ).toEqual([]);
    reopened.close();
  });

  it("leaves an unreadable file untouched and stays closed", () => {
    store.insertEntry(entryWith({ finalText: "text" }));
    store.close();
    const damaged = readFileSync(file);
    // Spares the first 100 bytes, which are SQLite's file header, so the file still looks like a
    // database and the damage shows when its content is read.
    damaged.fill(0xee, 100, 4096);
    for (const content of [Buffer.from("not a database, but somebody's file"), damaged]) {
      writeFileSync(file, content);
      expect(() => store.init()).toThrow();
      // A failed attempt must not leave a half-open store behind that would let the second one
      // pass.
      expect(() => store.init()).toThrow();
      expect(() => store.listEntries()).toThrow("History store is not initialized.");
      expect(readFileSync(file).equals(content)).toBe(true);
      // No log or other side file may remain next to a file that could not be opened.
      expect(readdirSync(folder)).toEqual([path.basename(file)]);
    }
  });
});
