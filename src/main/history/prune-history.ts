import { errorMessage } from "../../shared/errors/error-message.ts";
import type { HistoryStore } from "./history-store.ts";

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const RETENTION_DAYS: readonly number[] = [7, 30, 90];
/** A clock that has moved further since it was last read may be wrong, and would erase everything. */
const MAX_PAUSE_MS = 14 * DAY_MS;

/**
 * Deletes what is older than its owner wants to keep; any other number of days keeps everything. After
 * a long pause it waits for a start on another day, which agrees with this one.
 */
export async function pruneHistory(store: HistoryStore, days: number): Promise<void> {
  const nowMs = Date.now();
  const lastMs = store.noteTime(nowMs);
  const isClockRight = lastMs !== null && nowMs - lastMs <= MAX_PAUSE_MS;
  if (!isClockRight || !RETENTION_DAYS.includes(days)) return;
  await store.pruneOlderThan(new Date(nowMs - days * DAY_MS).toISOString());
}

/** Many people end Tovrin only for an update. Their next start must not take that for a long pause. */
export function noteTimeEachHour(store: HistoryStore): void {
  const note = () => {
    try {
      store.noteTime(Date.now());
    } catch (error) {
      console.warn("[history] The time can't be noted:", errorMessage(error));
    }
  };
  setInterval(note, HOUR_MS).unref();
}
