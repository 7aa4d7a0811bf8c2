/** Names one request that was started without an id of its own. */
export function createRequestId(): string {
  return (
    globalThis.crypto?.randomUUID?.() ??
    `req-${Date.now()}-${Math.floor(Math.random() * 1_000_000)}`
  );
}

/** Names one voice request everywhere: history, traces, latency reports and the cloud. */
export function createVoiceRequestId(createdAtMs: number = Date.now()): string {
  const time = Number(createdAtMs);
  const wholeMs = Number.isFinite(time) ? Math.max(0, Math.floor(time)) : 0;
  return `voice-${wholeMs.toString(36)}-${crypto.randomUUID()}`;
}
