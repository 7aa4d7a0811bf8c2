import { expect, it, vi } from "vitest";
import { countAccountUsage } from "./account-usage-stats.ts";
import type { Activity } from "./history-store.ts";

const spoken = (id: number, startedAt: string, mode: Activity["mode"] = "dictation"): Activity => ({
  id,
  mode,
  startedAt,
  audioDurationMs: 30_000,
  finalText: "one two three four five six ".repeat(10),
});

it("counts days where the user is, and speed by what was spoken", async () => {
  const activity = [
    // Half past midnight in Berlin: three days in a row there, two in London.
    spoken(1, "2026-01-04T23:30:00Z"),
    spoken(2, "2026-01-06T12:00:00Z"),
    spoken(3, "2026-01-07T12:00:00Z"),
    spoken(4, "not a time"),
    spoken(1, "2026-01-07T13:00:00Z", "meeting"),
    { ...spoken(5, "2026-01-07T14:00:00Z", "copilot"), finalText: "a long answer ".repeat(40) },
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

it("counts of a meeting what was said in it", async () => {
  const meeting = (day: string, finalText: string): Activity => ({
    ...spoken(1, `2026-01-${day}T12:00:00Z`, "meeting"),
    finalText,
    speakerNamesJson: '{"Speaker A":"Ana Lu"}',
  });
  const heard =
    "[00:03] Ana Lu: Good morning.\n[00:05] Not heard for 0:42\n[00:47] You: Note this: hi";
  const activity = [meeting("06", heard), meeting("07", "[00:00] Not heard for 12:30")];
  const now = Date.parse("2026-01-07T12:00:00Z");
  expect(await countAccountUsage({ activity, timeZone: "UTC", now })).toMatchObject({
    wordsProduced: 5,
    activeDays: 1,
  });
});

it.each([
  ["明日の会議は十時に始まります。", 8],
  ["สวัสดีครับ ผมชื่อสมชาย", 5],
  ["我用 iPhone 打电话。", 4],
])("counts the words of %s", async (finalText, words) => {
  const activity = [{ ...spoken(1, "2026-01-07T12:00:00Z"), finalText }];
  const { wordsProduced } = await countAccountUsage({ activity, timeZone: "UTC" });
  expect(wordsProduced).toBe(words);
});

it("holds nobody up while it counts long texts", async () => {
  const activity = Array.from({ length: 20 }, (_, id) => spoken(id, "2026-01-07T12:00:00Z"));
  // However fast this machine is, each takes a while.
  let nowMs = 0;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => {
    nowMs += 5;
    return nowMs;
  });
  let turns = 0;
  let next = setImmediate(function takeTurn() {
    turns += 1;
    next = setImmediate(takeTurn);
  });
  await countAccountUsage({ activity, timeZone: "UTC" });
  clearImmediate(next);
  clock.mockRestore();
  expect(turns).toBeGreaterThan(10);
});
