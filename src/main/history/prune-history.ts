import type { HistoryStore } from "./history-store.ts";

const DAY_MS = 86_400_000;
const RETENTION_DAYS: readonly number[] = [7, 30, 90];
/** Since the last start. A clock that has moved further may be wrong, and would erase everything. */
const MAX_PAUSE_DAYS = 14;

/**
 * Deletes what is older than its owner wants to keep; any other number of days keeps everything.
 * `readServiceTimeMs` is asked only after a long pause, and may fail: the next start tries again.
 */
export async function pruneHistory(
  store: HistoryStore,
  days: number,
  readServiceTimeMs: () => Promise<number>,
): Promise<void> {
  const nowMs = Date.now();
  const today = Math.floor(nowMs / DAY_MS);
  if (today - store.readLastKnownDay() > MAX_PAUSE_DAYS) {
    const isClockRight = Math.abs((await readServiceTimeMs()) - nowMs) < DAY_MS;
    if (!isClockRight) return;
  }
  store.noteKnownDay(today);
  if (!RETENTION_DAYS.includes(days)) return;
  await store.pruneOlderThan(new Date(nowMs - days * DAY_MS).toISOString());
}
