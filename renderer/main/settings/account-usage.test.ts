import { expect, it } from "vitest";
import { buildStatsCards, buildUsageMeters, formatPlanLabel } from "./account-usage.ts";

it("shows the month's share, also without a limit, above it, and where there is none to use", () => {
  const usage = {
    cloudDictation: { usedWords: 3820, limitWords: null },
    copilot: { usedUses: 60, limitUses: 50 },
    cloudMeetings: { usedSeconds: 59, limitSeconds: 0 },
  };
  expect(buildUsageMeters(usage).map(({ value, unit, percent }) => [value, unit, percent])).toEqual(
    [
      ["3,820 / Unlimited", "words", 0],
      ["60 / 50 uses", "", 100],
      ["0 / 0 min", "", 0],
    ],
  );
});

it.each([
  [59, "59m"],
  [60, "1h 0m"],
  [125, "2h 5m"],
])("writes %d saved minutes as %s", (estimatedTimeSavedMinutes, text) => {
  const stats = {
    wordsProduced: 1,
    estimatedTimeSavedMinutes,
    activeDays: 1,
    totalDaysSinceFirstUse: 0,
    currentStreakDays: 0,
    longestStreakDays: 0,
    averageVoiceWordsPerMinute: 0,
  };
  const [, saved, active] = buildStatsCards(stats);
  expect([saved?.value, active?.value]).toEqual([text, "1 day"]);
});

it("names a plan however the account writes it", () => {
  expect(["PRO", " ", "free"].map(formatPlanLabel)).toEqual(["Pro plan", "Free plan", "Free plan"]);
});
