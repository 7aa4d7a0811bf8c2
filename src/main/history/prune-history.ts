import type { HistoryStore } from "./history-store.ts";

const DAY_MS = 86_400_000;
const RETENTION_DAYS: readonly number[] = [7, 30, 90];
/** A clock that has moved further since the last start may be wrong, and would erase everything. */
const MAX_PAUSE_MS = 14 * DAY_MS;

/**
 * Deletes what is older than its owner wants to keep; any other number of days keeps everything. After
 * a long pause the days count from the last start, until one on another day agrees with this one.
 */
export async function pruneHistory(store: HistoryStore, days: number): Promise<void> {
  const nowMs = Date.now();
  const lastStartMs = store.noteStart(nowMs);
  if (lastStartMs === null || !RETENTION_DAYS.includes(days)) return;
  const isClockRight = nowMs - lastStartMs <= MAX_PAUSE_MS;
  const knownMs = isClockRight ? nowMs : lastStartMs;
  await store.pruneOlderThan(new Date(knownMs - days * DAY_MS).toISOString());
}
