import type { HistoryStore } from "./history-store.ts";

const DAY_MS = 86_400_000;
const RETENTION_DAYS: readonly number[] = [7, 30, 90];
/** A clock that has moved further since the last start may be wrong, and would erase everything. */
const MAX_PAUSE_MS = 14 * DAY_MS;

/**
 * Deletes what is older than its owner wants to keep; any other number of days keeps everything. After
 * a long pause it waits for a start on another day, which agrees with this one.
 */
export async function pruneHistory(store: HistoryStore, days: number): Promise<void> {
  const nowMs = Date.now();
  const lastStartMs = store.noteStart(nowMs);
  const isClockRight = lastStartMs !== null && nowMs - lastStartMs <= MAX_PAUSE_MS;
  if (!isClockRight || !RETENTION_DAYS.includes(days)) return;
  await store.pruneOlderThan(new Date(nowMs - days * DAY_MS).toISOString());
}
