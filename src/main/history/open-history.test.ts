import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, it, vi } from "vitest";
import { buildHistoryEntryPayload as entryWith } from "../../shared/history/history-entry-payload.ts";
import { HistoryStore } from "./history-store.ts";
import { openHistory } from "./open-history.ts";

it("keeps a damaged file with its log until the history is cleared, and begins a new one", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const folder = mkdtempSync(path.join(tmpdir(), "tovrin-history-"));
  const [file, source] = [path.join(folder, "a.sqlite"), path.join(folder, "b.sqlite")];
  const earlier = new HistoryStore(source);
  earlier.init();
  const id = earlier.insertEntry(entryWith({ finalText: "one" }));
  const other = new DatabaseSync(source);
  other.exec("PRAGMA wal_checkpoint(TRUNCATE)");
  other.close();
  earlier.updateEntryById(id, entryWith({ finalText: "two" }));
  // As a power cut leaves them: the newest text is in the log only.
  for (const part of ["", "-wal"]) copyFileSync(source + part, file + part);
  earlier.close();
  writeFileSync(file, readFileSync(file).fill(0, 0, 100));

  const onStartedAnew = vi.fn();
  const { store } = openHistory(file, onStartedAnew);
  await vi.waitFor(() => expect(onStartedAnew).toHaveBeenCalledOnce());
  expect(store?.listEntries().total).toBe(0);
  store?.insertEntry(entryWith({ finalText: "three" }));
  store?.close();
  const isKept = () =>
    readdirSync(folder).some((name) => readFileSync(path.join(folder, name)).includes("two"));
  rmSync(source);
  expect(isKept()).toBe(true);

  const reopened = openHistory(file, onStartedAnew);
  expect(reopened.store?.listEntries().total).toBe(1);
  expect(onStartedAnew).toHaveBeenCalledOnce();
  await reopened.store?.clearAllEntries();
  expect(isKept()).toBe(false);
  reopened.store?.close();
  rmSync(folder, { recursive: true });
});

it("notices damage at a save, too, and saves into a new file", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const folder = mkdtempSync(path.join(tmpdir(), "tovrin-history-"));
  const file = path.join(folder, "a.sqlite");
  const earlier = new HistoryStore(file);
  earlier.init();
  for (let i = 0; i < 500; i += 1)
    earlier.insertEntry(entryWith({ finalText: "words ".repeat(50) }));
  earlier.close();
  // As a power cut leaves it: the first pages are whole.
  const content = readFileSync(file);
  writeFileSync(file, content.fill(0, content.length / 2));

  const onStartedAnew = vi.fn();
  const history = openHistory(file, onStartedAnew);
  expect(history.error).toBeNull();
  const id = history.store?.insertEntry(entryWith({ finalText: "new words" }));
  expect(history.store?.getEntryById(id)?.finalText).toBe("new words");
  await vi.waitFor(() => expect(onStartedAnew).toHaveBeenCalledOnce());
  history.close();
  rmSync(folder, { recursive: true });
});

it("leaves a file alone that can't be opened for another reason, and opens it once it can", () => {
  vi.spyOn(console, "error").mockReturnValue();
  const folder = mkdtempSync(path.join(tmpdir(), "tovrin-history-"));
  const file = path.join(folder, "a.sqlite");
  mkdirSync(file);
  const history = openHistory(file);
  expect(history.store).toBeNull();
  expect(history.error).toContain("unable to open");
  rmdirSync(file);
  expect(history.store?.listEntries().total).toBe(0);
  expect(history.error).toBeNull();
  history.close();
  expect(() => history.store?.listEntries()).toThrow("not initialized");
  rmSync(folder, { recursive: true });
});
