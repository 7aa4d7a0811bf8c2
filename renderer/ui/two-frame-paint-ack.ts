const DEFAULT_FALLBACK_MS = 240;

/**
 * Calls `report` once the browser has painted what was just drawn: the first frame callback runs
 * before that paint, the second one after it. Null is for a page whose frames never stop.
 */
export function scheduleTwoFramePaintAck(
  report: () => void,
  fallbackMs: number | null = DEFAULT_FALLBACK_MS,
): void {
  let isReported = false;
  const reportOnce = () => {
    if (isReported) return;
    isReported = true;
    report();
  };
  requestAnimationFrame(() => requestAnimationFrame(reportOnce));
  if (fallbackMs !== null) setTimeout(reportOnce, fallbackMs);
}
