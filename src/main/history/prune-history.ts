import type { HistoryStore } from "./history-store.ts";

const DAY_MS = 86_400_000;
const RETENTION_DAYS: readonly number[] = [7, 30, 90];

/**
 * Deletes what is older than its owner wants to keep; any other number of days keeps everything.
 *
 * A clock that runs ahead for once must not erase what is new. So before anything goes, the service is
 * asked for the time. Where it doesn't answer, only that goes which was old at an earlier start, too.
 */
export async function pruneHistory(
  store: HistoryStore,
  days: number,
  readServiceTimeMs: () => Promise<number>,
): Promise<void> {
  const cutoffAt = (timeMs: number) => new Date(timeMs - days * DAY_MS).toISOString();
  const isAnyOld = RETENTION_DAYS.includes(days) && store.holdsOlderThan(cutoffAt(Date.now()));
  const serviceTimeMs = isAnyOld ? await readServiceTimeMs().catch(() => Number.NaN) : Number.NaN;
  const agreedMs = Math.min(Date.now(), serviceTimeMs);
  const lastStartMs = store.noteStart(agreedMs || Date.now());
  const surelyMs = agreedMs || lastStartMs;
  if (isAnyOld && surelyMs) await store.pruneOlderThan(cutoffAt(surelyMs));
}
