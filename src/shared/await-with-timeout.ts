/**
 * Waits for something a request would like but must not depend on. A failure or a late answer gives
 * the fallback; the operation itself runs on.
 */
export function awaitWithTimeout<Value, Fallback>(
  operation: Promise<Value> | null | undefined,
  timeoutMs: number,
  fallback: Fallback,
): Promise<Value | Fallback> {
  if (typeof operation?.then !== "function") return Promise.resolve(fallback);
  return new Promise((resolve) => {
    const settle = (value: Value | Fallback) => {
      clearTimeout(timer);
      resolve(value);
    };
    const timer = setTimeout(() => settle(fallback), Math.max(1, Number(timeoutMs) || 1));
    operation.then(settle, () => settle(fallback));
  });
}
