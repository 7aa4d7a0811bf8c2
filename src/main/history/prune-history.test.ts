import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { buildHistoryEntryPayload as entryWith } from "../../shared/history/history-entry-payload.ts";
import { HistoryStore } from "./history-store.ts";
import { pruneHistory } from "./prune-history.ts";

it("deletes what is old, but nothing by a clock that only this computer believes", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "tovrin-history-"));
  const store = new HistoryStore(path.join(folder, "a.sqlite"));
  store.init();
  vi.useFakeTimers({ toFake: ["Date"] });
  const readServiceTimeMs = vi.fn(async () => Date.parse("2026-03-01T10:00:00Z"));
  const startOn = async (day: string, days = 90) => {
    vi.setSystemTime(`${day}T10:00:00Z`);
    await pruneHistory(store, days, readServiceTimeMs);
    return store.listEntries().total;
  };
  for (const day of ["2025-11-01", "2026-02-01", "2026-02-08"]) {
    store.insertEntry(entryWith({ startedAt: `${day}T10:00:00Z` }));
  }
  // The newest entry tells when the clock was right, where no earlier start has noted it.
  expect(await startOn("2026-09-17")).toBe(3);
  expect(await startOn("2026-02-10", 0)).toBe(3);
  expect(await startOn("2026-02-10")).toBe(2);
  expect(readServiceTimeMs).toHaveBeenCalledOnce();

  expect(await startOn("2026-09-17")).toBe(2);
  store.insertEntry(entryWith({ startedAt: "2026-09-17T10:00:00Z" }));
  expect(await startOn("2026-09-18")).toBe(3);
  readServiceTimeMs.mockRejectedValueOnce(new Error("fetch failed"));
  await expect(startOn("2026-09-19")).rejects.toThrow("fetch failed");
  expect(store.listEntries().total).toBe(3);
  // After three weeks of holidays the service agrees.
  expect(await startOn("2026-03-01", 7)).toBe(1);
  vi.useRealTimers();
  store.close();
  rmSync(folder, { recursive: true });
});
