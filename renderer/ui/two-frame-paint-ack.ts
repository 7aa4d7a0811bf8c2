const DEFAULT_FALLBACK_MS = 240;

export interface PaintAckOptions<Value> {
  report: (value: Value) => void;
  /** Null for a page whose frames never stop. */
  fallbackMs?: number | null;
  requestFrame?: (callback: () => void) => number;
  cancelFrame?: (frame: number) => void;
  schedule?: (callback: () => void, delayMs: number) => unknown;
  cancel?: (timer: unknown) => void;
}

/**
 * Reports a value once the browser has painted what was just drawn: the first frame callback runs
 * before that paint, the second one after it. Returns its own cancel.
 */
export function scheduleTwoFramePaintAck<Value>(
  value: Value,
  {
    report,
    fallbackMs = DEFAULT_FALLBACK_MS,
    requestFrame = (callback) => requestAnimationFrame(callback),
    cancelFrame = (frame) => cancelAnimationFrame(frame),
    schedule = (callback, delayMs) => setTimeout(callback, delayMs),
    cancel = (timer) => clearTimeout(timer as number),
  }: PaintAckOptions<Value>,
): () => void {
  let timer: unknown = null;
  let secondFrame: number | null = null;
  const stop = () => {
    cancelFrame(firstFrame);
    if (secondFrame !== null) cancelFrame(secondFrame);
    if (timer !== null) cancel(timer);
  };
  const reportOnce = () => {
    stop();
    report(value);
  };
  const firstFrame = requestFrame(() => {
    secondFrame = requestFrame(reportOnce);
  });
  if (fallbackMs !== null) timer = schedule(reportOnce, fallbackMs);
  return stop;
}
