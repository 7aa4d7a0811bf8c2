import { expect, it } from "vitest";
import { countAccountUsage } from "./account-usage-stats.ts";
import type { Activity } from "./history-store.ts";

const spoken = (id: number, startedAt: string, mode: Activity["mode"] = "dictation"): Activity => ({
  id,
  mode,
  startedAt,
  audioDurationMs: 30_000,
  finalText: "one two three four five six ".repeat(10),
});

it("counts days where the user is, and speed by what was spoken, over all pages", async () => {
  const activity = [
    // Half past midnight in Berlin: three days in a row there, two in London.
    [spoken(1, "2026-01-04T23:30:00Z"), spoken(2, "2026-01-06T12:00:00Z")],
    [spoken(3, "2026-01-07T12:00:00Z"), spoken(4, "not a time")],
    [spoken(1, "2026-01-07T13:00:00Z", "meeting")],
    [{ ...spoken(5, "2026-01-07T14:00:00Z", "copilot"), finalText: "a long answer ".repeat(40) }],
  ];
  const now = Date.parse("2026-01-08T12:00:00Z");
  const count = (timeZone: string) => countAccountUsage({ activity, timeZone, now });
  expect(await count("Europe/Berlin")).toEqual({
    wordsProduced: 420,
    estimatedTimeSavedMinutes: 7,
    activeDays: 3,
    totalDaysSinceFirstUse: 4,
    currentStreakDays: 3,
    longestStreakDays: 3,
    averageVoiceWordsPerMinute: 120,
  });
  expect(await count("Europe/London")).toMatchObject({ currentStreakDays: 2, activeDays: 3 });
});
