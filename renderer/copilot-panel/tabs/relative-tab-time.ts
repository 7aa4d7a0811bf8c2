/**
 * Turns the age of a timestamp into a short label, and into a plain date once seven days have
 * passed.
 */
const MINUTE_MS = 60_000;
const MINUTES_PER_HOUR = 60;
const HOURS_PER_DAY = 24;
const DAYS_PER_WEEK = 7;

/** When a chat was last changed, as short as the history menu needs it. */
export function formatRelativeTabTime(time: number, now: number): string {
  if (!(time > 0)) return "";
  // A time ahead of `now` counts as no age and gives "Just now".
  const minutes = Math.floor(Math.max(0, now - time) / MINUTE_MS);
  if (minutes < 1) return "Just now";
  if (minutes < MINUTES_PER_HOUR) return `${minutes}m ago`;
  const hours = Math.floor(minutes / MINUTES_PER_HOUR);
  if (hours < HOURS_PER_DAY) return `${hours}h ago`;
  const days = Math.floor(hours / HOURS_PER_DAY);
  // Elapsed time counts, not the calendar: 47 hours floor to 1 day.
  if (days === 1) return "Yesterday";
  if (days < DAYS_PER_WEEK) return `${days}d ago`;
  return new Date(time).toLocaleDateString(undefined, { month: "short", day: "numeric" });
}
