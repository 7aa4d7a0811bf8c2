/**
 * Tells the time, and goes on as it began: somebody may set the computer's clock meanwhile. Rounded up,
 * or it would be a millisecond behind that clock.
 */
export function createSteadyClock(): () => number {
  const startedAtMs = Date.now() - performance.now();
  return () => Math.ceil(startedAtMs + performance.now());
}
