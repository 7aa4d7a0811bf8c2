import type { HistoryStore } from "./history-store.ts";

const DAY_MS = 86_400_000;
const RETENTION_DAYS: readonly number[] = [7, 30, 90];

/**
 * Deletes what is older than its owner wants to keep; any other number of days keeps everything. A
 * clock that runs ahead would delete it all, and nothing brings it back. So the days count from the
 * day after the last use, however late it is now.
 */
export async function pruneHistory(store: HistoryStore, days: number): Promise<void> {
  const lastUseMs = store.findLastUse(Date.now() - DAY_MS);
  store.noteUse();
  if (lastUseMs === null || !RETENTION_DAYS.includes(days)) return;
  await store.pruneOlderThan(new Date(lastUseMs + (1 - days) * DAY_MS).toISOString());
}
