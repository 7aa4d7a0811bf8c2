/** A count in the room of a few digits: 9,999, then 12k, then 1.5M. */
export function formatCompactCount(count: number): string {
  if (!Number.isFinite(count)) return "0";
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(count >= 10_000_000 ? 0 : 1)}M`;
  if (count >= 10_000) return `${Math.round(count / 1000)}k`;
  return Math.max(0, Math.round(count)).toLocaleString();
}
