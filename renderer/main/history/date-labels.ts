const DAY_MS = 86_400_000;
const DAYS_WITH_WEEKDAY = 6;
/** The database writes its times in UTC, but without saying so. */
const DATABASE_TIME = /^(\d{4}-\d{2}-\d{2}) (\d{2}:\d{2}:\d{2})$/;

const formatters = new Map<string, Intl.DateTimeFormat>();

function getLocale(): string {
  const page = globalThis.navigator as Navigator | undefined;
  const preferred = page?.languages?.find((language) => language.trim());
  return (
    preferred?.trim() ||
    page?.language?.trim() ||
    Intl.DateTimeFormat().resolvedOptions().locale ||
    "en-US"
  );
}

function format(date: Date, options: Intl.DateTimeFormatOptions): string {
  const locale = getLocale();
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const key = JSON.stringify([locale, timeZone, options]);
  let formatter = formatters.get(key);
  if (!formatter) {
    formatter = new Intl.DateTimeFormat(locale, { ...options, ...(timeZone ? { timeZone } : {}) });
    formatters.set(key, formatter);
  }
  return formatter.format(date);
}

export function parseTimestampMs(value: unknown): number {
  if (value === null || value === undefined) return Number.NaN;
  const text = String(value).trim();
  const database = DATABASE_TIME.exec(text);
  return Date.parse(database ? `${database[1]}T${database[2]}Z` : text);
}

/** The whole date, such as "March 7, 2026 at 9:05 AM". */
export function formatDate(value: unknown): string {
  const timestamp = parseTimestampMs(value);
  if (!Number.isFinite(timestamp)) return "n/a";
  return format(new Date(timestamp), {
    year: "numeric",
    month: "long",
    day: "numeric",
    hour: "numeric",
    minute: "2-digit",
  });
}

function startOfDay(date: Date): number {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
}

export function formatContextualDateTime(value: unknown): string {
  const timestamp = parseTimestampMs(value);
  if (!Number.isFinite(timestamp)) return "Unknown";
  const date = new Date(timestamp);
  const today = new Date();
  const time = format(date, { hour: "numeric", minute: "2-digit" });
  // A day of 23 or 25 hours still counts as one.
  const daysAgo = Math.round((startOfDay(today) - startOfDay(date)) / DAY_MS);
  if (daysAgo === 0) return `Today, ${time}`;
  if (daysAgo === 1) return `Yesterday, ${time}`;
  if (daysAgo > 1 && daysAgo <= DAYS_WITH_WEEKDAY) {
    return `${format(date, { weekday: "short" })}, ${time}`;
  }
  const isThisYear = date.getFullYear() === today.getFullYear();
  const day = format(date, {
    month: "long",
    day: "numeric",
    ...(isThisYear ? {} : { year: "numeric" }),
  });
  return `${day}, ${time}`;
}
