import type { AccountUsageStats } from "../../shared/cloud/account.ts";
import type { ActivitySnapshot } from "../../shared/history/history-records.ts";

const TYPING_WORDS_PER_MINUTE = 40;
const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const COUNTED_MODES: readonly string[] = [
  "dictation",
  "transcription",
  "copilot",
  "copilot-chat",
  "assistant",
];

export function buildLocalAccountUsageStats({
  snapshot,
  timeZone,
  now = Date.now(),
}: {
  snapshot: ActivitySnapshot;
  timeZone: string;
  now?: number | Date;
}): AccountUsageStats {
  const dayOf = calendarDayReader(timeZone);
  const requests = snapshot.requests.filter(({ mode }) => COUNTED_MODES.includes(mode));
  const activities = [...requests, ...snapshot.meetings];
  const days = activities.map(({ startedAt }) => dayOf(new Date(startedAt)));
  const activeDays = [...new Set(days.filter(Number.isFinite))].sort((a, b) => a - b);
  const today = dayOf(new Date(now));
  const streaks = findStreaks(activeDays);
  const lastStreak = streaks.at(-1);
  const isStreakAlive = lastStreak !== undefined && lastStreak.lastDay >= today - 1;

  const spoken = requests.filter(({ audioDurationMs }) => (audioDurationMs ?? 0) > 0);
  const spokenWords = sum(spoken.map(({ finalText }) => countWords(finalText)));
  const spokenMinutes = sum(spoken.map((request) => request.audioDurationMs ?? 0)) / MINUTE_MS;
  const savedMinutes = spokenWords / TYPING_WORDS_PER_MINUTE - spokenMinutes;

  return {
    wordsProduced: sum(activities.map(({ finalText }) => countWords(finalText))),
    estimatedTimeSavedMinutes: Math.max(0, Math.round(savedMinutes)),
    activeDays: activeDays.length,
    totalDaysSinceFirstUse: Math.max(0, today - (activeDays[0] ?? today + 1) + 1),
    currentStreakDays: isStreakAlive ? lastStreak.length : 0,
    longestStreakDays: Math.max(0, ...streaks.map(({ length }) => length)),
    averageVoiceWordsPerMinute: spokenMinutes > 0 ? Math.round(spokenWords / spokenMinutes) : 0,
  };
}

/** Numbers the calendar days of a time zone, so that neighbours differ by one, whatever the clock does. */
function calendarDayReader(timeZone: string): (date: Date) => number {
  const format = new Intl.DateTimeFormat("en-CA", { timeZone });
  return (date) =>
    Number.isNaN(date.getTime()) ? Number.NaN : Date.parse(format.format(date)) / DAY_MS;
}

function findStreaks(days: number[]): { lastDay: number; length: number }[] {
  const streaks: { lastDay: number; length: number }[] = [];
  for (const day of days) {
    const current = streaks.at(-1);
    if (current?.lastDay === day - 1) {
      current.lastDay = day;
      current.length += 1;
    } else {
      streaks.push({ lastDay: day, length: 1 });
    }
  }
  return streaks;
}

function countWords(text: string | null): number {
  return text?.match(/\S+/g)?.length ?? 0;
}

function sum(values: number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
