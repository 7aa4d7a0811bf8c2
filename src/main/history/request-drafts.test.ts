import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { buildHistoryEntryPayload } from "../../shared/history/history-entry-payload.ts";
import type { OverlayPhase } from "../../shared/overlay/overlay-session.ts";
import { HistoryStore } from "./history-store.ts";
import { createRequestDrafts } from "./request-drafts.ts";

let store: HistoryStore;
let drafts: ReturnType<typeof createRequestDrafts>;

/** As the next start finds it. */
const startAgain = () => createRequestDrafts({ getHistoryStore: () => store });

beforeEach(() => {
  vi.useFakeTimers();
  store = new HistoryStore(":memory:");
  store.init();
  drafts = startAgain();
});
afterEach(() => {
  vi.useRealTimers();
  store.close();
});

const show = (id: string, liveTranscriptPreview: string, phase: OverlayPhase = "recording") =>
  drafts.follow({
    phase,
    overlay: { request: { id, task: "dictation", startedAtMs: 0 }, liveTranscriptPreview },
  });
/** Sounds are files beside the database. */
function moveToDisk(): string {
  const folder = mkdtempSync(path.join(tmpdir(), "tovrin-drafts-"));
  store.close();
  store = new HistoryStore(path.join(folder, "history.sqlite"));
  store.init();
  return folder;
}

const hide = () => drafts.follow({ phase: "idle", overlay: null });
const readEntries = () =>
  store.listEntries().items.map((item) => item.finalText || item.originalText);

it("writes the words of a running request once a second, and only new ones", () => {
  const save = vi.spyOn(store, "saveRequestDraft");
  for (const words of ["", "one", "one two", "one two three"]) show("a", words);
  expect(save).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  show("a", "one two three");
  vi.advanceTimersByTime(5000);
  expect(save).toHaveBeenCalledOnce();

  // The whole program is killed.
  expect(startAgain().turnIntoEntries()).toBe(true);
  expect(store.listEntries().items).toMatchObject([
    {
      requestId: "a",
      mode: "dictation",
      status: "error",
      startedAt: "1970-01-01T00:00:00.000Z",
      originalText: "one two three",
      errorMessage: "Tovrin ended before the text was finished.",
    },
  ]);
  expect(startAgain().turnIntoEntries()).toBe(false);
});

it("leaves nothing of a request that was saved or thrown away", () => {
  show("saved", "one");
  const entry = buildHistoryEntryPayload({ requestId: "saved", finalText: "One." });
  store.insertEntry(entry);
  drafts.noteSaved(entry);
  show("saved", "one again");
  show("canceled", "two");
  hide();
  vi.advanceTimersByTime(10_000);
  expect(startAgain().turnIntoEntries()).toBe(false);
  expect(readEntries()).toEqual(["One."]);
});

it("keeps the words of a request that is still being written while the next one is spoken", () => {
  show("first", "one");
  show("first", "one", "processing");
  // The next press, before it has an id of its own.
  show("first", "one", "starting");
  show("second", "two");
  show("third", "three");
  vi.advanceTimersByTime(60_000);
  expect(startAgain().turnIntoEntries()).toBe(true);
  expect(readEntries().toSorted()).toEqual(["one", "three", "two"]);
});

it("forgets what was canceled while it was written once Tovrin quits with all the rest saved", () => {
  show("canceled", "one");
  show("canceled", "one", "processing");
  hide();
  store.discardUnfinishedRequests();
  expect(startAgain().turnIntoEntries()).toBe(false);
});

it("keeps an entry that was refused until it is saved, also over the end of Tovrin", () => {
  const build = (requestId: string, finalText: string) =>
    buildHistoryEntryPayload({ requestId, finalText, audio: { bytes: [1] } });
  const [later, never] = [build("later", "Later."), build("never", "Never.")];
  show("never", "never");
  for (const entry of [later, never]) drafts.keepRefused(entry);
  hide();
  vi.advanceTimersByTime(10_000);
  store.insertEntry(later);
  drafts.noteSaved(later);
  store.discardUnfinishedRequests();
  // Nobody was cut short.
  expect(startAgain().turnIntoEntries()).toBe(false);
  expect(readEntries().toSorted()).toEqual(["Later.", "Never."]);
});

it("keeps the sound of whoever was not understood yet, and no slip of the key", () => {
  const folder = moveToDisk();
  const hear = (requestId: string, durationMs: number) => {
    show(requestId, "");
    const audio = new Uint8Array(durationMs * 32).fill(1);
    for (const half of [audio.slice(0, 1601), audio.slice(1601)]) {
      store.addRecordingSound({ requestId, sampleRate: 16_000, audio: half });
    }
    vi.advanceTimersByTime(300);
  };
  hear("slip", 100);
  hear("saved", 2000);
  drafts.noteSaved(buildHistoryEntryPayload({ requestId: "saved" }));
  hear("spoken", 2000);
  // The database was locked by another program.
  store.addRecordingSound({
    requestId: "locked",
    sampleRate: 24_000,
    audio: new Uint8Array(48_000),
  });

  expect(startAgain().turnIntoEntries()).toBe(true);
  const { items } = store.listEntries();
  expect(items).toMatchObject([
    { requestId: "locked", status: "error", audioDurationMs: 1000 },
    { requestId: "spoken", status: "error", audioDurationMs: 2000 },
  ]);
  expect(store.getEntryById(items[1]?.id)?.audioBytes).toHaveLength(64_044);
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" });
  expect(files.filter((name) => name.endsWith(".pcm"))).toEqual([]);
  rmSync(folder, { recursive: true });
});

it("holds words and sound that the disk does not take until there is room", () => {
  const folder = moveToDisk();
  const hearSecond = (value: number) =>
    store.addRecordingSound({
      requestId: "spoken",
      sampleRate: 16_000,
      audio: new Uint8Array(32_000).fill(value),
    });
  const isFull = () => {
    throw new Error("No space left on device");
  };
  const refusals = [
    vi.spyOn(store, "saveRequestDraft").mockImplementation(isFull),
    vi.spyOn(store, "insertEntry").mockImplementation(isFull),
  ];
  const inTheWay = path.join(folder, "history.sqlite-sounds");
  writeFileSync(inTheWay, "");
  show("spoken", "one two");
  hearSecond(1);
  drafts.keepRefused(buildHistoryEntryPayload({ requestId: "before", finalText: "Before." }));
  // The page that was spoken to is killed.
  expect(drafts.turnIntoEntries()).toBe(false);
  hide();

  rmSync(inTheWay);
  hearSecond(2);
  for (const refusal of refusals) refusal.mockRestore();
  vi.advanceTimersByTime(2000);
  expect(readEntries().toSorted()).toEqual(["Before.", "one two"]);
  const spoken = store.listEntries().items.find(({ requestId }) => requestId === "spoken");
  const sound = store.getEntryById(spoken?.id)?.audioBytes;
  expect([sound?.length, sound?.[44], sound?.at(-1)]).toEqual([64_044, 1, 2]);
  rmSync(folder, { recursive: true });
});

describe("when the page that was spoken to is killed on a disk that has just become full", () => {
  beforeEach(() => {
    show("refused", "one");
    show("spoken", "two");
    vi.advanceTimersByTime(1000);
    for (const name of ["saveRequestDraft", "insertEntry"] as const) {
      vi.spyOn(store, name).mockImplementation(() => {
        throw new Error("No space left on device");
      });
    }
    drafts.keepRefused(buildHistoryEntryPayload({ requestId: "refused", finalText: "One." }));
    show("spoken", "two three");
    // Once for the pill, and once for the history.
    drafts.turnIntoEntries();
    hide();
    drafts.turnIntoEntries();
  });

  it("keeps the latest words, though the disk has older ones", () => {
    vi.restoreAllMocks();
    vi.advanceTimersByTime(2000);
    expect(readEntries().toSorted()).toEqual(["One.", "two three"]);
  });

  it("tries again ever more seldom, since that takes long", () => {
    const refusedSave = vi.mocked(store.insertEntry).mockClear();
    vi.advanceTimersByTime(10 * 60_000);
    expect(refusedSave.mock.calls.length).toBeLessThan(20);
    vi.restoreAllMocks();
    vi.advanceTimersByTime(60_000);
    expect(readEntries()).toHaveLength(2);
  });

  it("keeps over a quit what the disk has", () => {
    store.discardUnfinishedRequests();
    vi.restoreAllMocks();
    expect(startAgain().turnIntoEntries()).toBe(true);
    expect(readEntries().toSorted()).toEqual(["one", "two"]);
  });

  it("brings nothing back into a history that was cleared meanwhile", () => {
    store.clearAllEntries();
    vi.restoreAllMocks();
    vi.advanceTimersByTime(2000);
    expect(readEntries()).toEqual([]);
  });
});

it("deletes at a quit the sound of what was canceled on a disk that was full then", () => {
  const folder = moveToDisk();
  const refusal = vi.spyOn(store, "saveRequestDraft").mockImplementation(() => {
    throw new Error("No space left on device");
  });
  show("canceled", "one");
  const audio = new Uint8Array(32_000);
  store.addRecordingSound({ requestId: "canceled", sampleRate: 16_000, audio });
  show("canceled", "one", "processing");
  hide();
  refusal.mockRestore();
  vi.advanceTimersByTime(4000);
  store.discardUnfinishedRequests();
  expect(startAgain().turnIntoEntries()).toBe(false);
  rmSync(folder, { recursive: true });
});

it("goes with the history when that is cleared", () => {
  show("a", "one");
  vi.advanceTimersByTime(1000);
  store.clearAllEntries();
  expect(startAgain().turnIntoEntries()).toBe(false);
});
