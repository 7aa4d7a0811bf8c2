import { setImmediate as nextTurn } from "node:timers/promises";
import type { AccountUsageStats } from "../../shared/cloud/account.ts";
import { readTranscriptText } from "../../shared/meetings/transcript-text.ts";
import { countWords } from "../../shared/unspaced-writing.ts";
import { fieldsOf } from "../../shared/value-kinds.ts";
import type { Activity } from "./history-store.ts";

const TYPING_WORDS_PER_MINUTE = 40;
const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const TURN_MS = 5;

/** Counts in turns: between two of them hotkeys are read and texts pasted. */
export async function countAccountUsage({
  activity,
  timeZone,
  now = Date.now(),
}: {
  activity: Iterable<Activity>;
  timeZone: string;
  now?: number | Date;
}): Promise<AccountUsageStats> {
  const dayOf = calendarDayReader(timeZone);
  const days = new Set<number>();
  let wordsProduced = 0;
  let spokenWords = 0;
  let spokenMinutes = 0;
  let savedMinutes = 0;
  let turnEndMs = performance.now() + TURN_MS;
  for (const item of activity) {
    if (performance.now() >= turnEndMs) {
      await nextTurn();
      turnEndMs = performance.now() + TURN_MS;
    }
    const { mode, startedAt, audioDurationMs } = item;
    const words = countWords(mode === "meeting" ? readSpokenText(item) : item.finalText);
    if (words === 0) continue;
    wordsProduced += words;
    days.add(dayOf(new Date(startedAt)));
    if (mode === "meeting" || !audioDurationMs) continue;
    const minutes = audioDurationMs / MINUTE_MS;
    savedMinutes += words / TYPING_WORDS_PER_MINUTE - minutes;
    // What the copilot wrote says nothing about how fast its user speaks.
    if (mode === "copilot" || mode === "copilot-chat") continue;
    spokenWords += words;
    spokenMinutes += minutes;
  }

  const activeDays = [...days].filter(Number.isFinite).sort((a, b) => a - b);
  const today = dayOf(new Date(now));
  const streaks = findStreaks(activeDays);
  const lastStreak = streaks.at(-1);
  const isStreakAlive = lastStreak !== undefined && lastStreak.lastDay >= today - 1;
  return {
    wordsProduced,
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

/** Without times, names, and where nobody was heard. */
function readSpokenText({ finalText, speakerNamesJson }: Activity): string {
  const names = Object.values(fieldsOf(JSON.parse(speakerNamesJson || "{}"))).map(String);
  return readTranscriptText(finalText, names)
    .filter(({ isGap }) => !isGap)
    .map(({ text }) => text)
    .join(" ");
}
