const moduleStartedAtMs = Date.now();

/** One line for each stage, so that a slow start shows where the time went. */
export function logStartup(stage: string, details: Record<string, unknown> = {}): void {
  const line = {
    stage,
    elapsedMs: Math.round(process.uptime() * 1000),
    moduleElapsedMs: Date.now() - moduleStartedAtMs,
    ...details,
  };
  console.info("[startup]", JSON.stringify(line));
}
