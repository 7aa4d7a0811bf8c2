import { CalendarDays, Flame, type LucideIcon, Timer, WholeWord } from "lucide-react";
import type { AccountProfile, AccountUsageStats } from "../../../src/shared/cloud/account.ts";

const grouped = (count: number) => count.toLocaleString();

export function formatRenewalDate(text: string): string {
  const time = Date.parse(text);
  if (Number.isNaN(time)) return "";
  return new Date(time).toLocaleDateString(undefined, {
    year: "numeric",
    month: "long",
    day: "numeric",
  });
}

function usagePercent(used: number, limit: number | null): number {
  if (!limit || limit < 0) return 0;
  return Math.min(100, Math.max(0, Math.round((used / limit) * 100)));
}

function formatUsageValue(used: number, limit: number | null, unit: string): string {
  return `${grouped(used)} / ${limit === null ? "Unlimited" : `${grouped(limit)} ${unit}`}`;
}

export function formatPlanLabel(tier: string): string {
  const name = tier.trim().toLowerCase() || "free";
  return `${name.charAt(0).toUpperCase()}${name.slice(1)} plan`;
}

interface UsageMeter {
  label: string;
  value: string;
  /** Empty where the value names it. */
  unit: string;
  percent: number;
}

function createMeter(
  label: string,
  [used, limit]: readonly [used: number, limit: number | null],
  unit: string,
): UsageMeter {
  return {
    label,
    value: formatUsageValue(used, limit, unit),
    unit: limit === null ? unit : "",
    percent: usagePercent(used, limit),
  };
}

const toMinutes = (seconds: number) => Math.floor(seconds / 60);

export function buildUsageMeters(usage: NonNullable<AccountProfile["usage"]>): UsageMeter[] {
  const { cloudDictation, copilot, cloudMeetings } = usage;
  const { usedSeconds, limitSeconds } = cloudMeetings;
  const minutes = [
    toMinutes(usedSeconds),
    limitSeconds === null ? null : toMinutes(limitSeconds),
  ] as const;
  return [
    createMeter("Cloud Dictation", [cloudDictation.usedWords, cloudDictation.limitWords], "words"),
    createMeter("Copilot", [copilot.usedUses, copilot.limitUses], "uses"),
    {
      ...createMeter("Cloud meeting transcription", minutes, "min"),
      percent: usagePercent(usedSeconds, limitSeconds),
    },
  ];
}

const formatDays = (days: number) => `${grouped(days)} ${days === 1 ? "day" : "days"}`;

function formatMinutes(minutes: number): string {
  return minutes >= 60 ? `${Math.floor(minutes / 60)}h ${minutes % 60}m` : `${minutes}m`;
}

interface StatsCardModel {
  icon: LucideIcon;
  label: string;
  value: string;
  note: string;
}

export function buildStatsCards(stats: AccountUsageStats): StatsCardModel[] {
  return [
    {
      icon: WholeWord,
      label: "Words produced",
      value: grouped(stats.wordsProduced),
      note: "Successful Dictation, Transcription, Copilot, and Meetings output.",
    },
    {
      icon: Timer,
      label: "Estimated time saved",
      value: formatMinutes(stats.estimatedTimeSavedMinutes),
      note: "Compared with standard typing speed.",
    },
    {
      icon: CalendarDays,
      label: "Active days",
      value: formatDays(stats.activeDays),
      note: `${formatDays(stats.totalDaysSinceFirstUse)} since your first recorded activity.`,
    },
    {
      icon: Flame,
      label: "Current streak",
      value: formatDays(stats.currentStreakDays),
      note: `Longest streak: ${formatDays(stats.longestStreakDays)}. Average voice speed: ${grouped(stats.averageVoiceWordsPerMinute)} WPM.`,
    },
  ];
}
