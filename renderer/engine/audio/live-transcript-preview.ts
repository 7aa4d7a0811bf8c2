/** The pill's state is refused as a whole when one of its texts is longer than a message may be. */
export const MAX_LIVE_TRANSCRIPT_PREVIEW_CHARS = 61440;
const PREVIEW_DELAY_MS = 75;

export function normalizeLiveTranscriptPreview(
  value: unknown,
  options: { collapseWhitespace?: boolean } = {},
): { text: string; truncated: boolean } {
  if (typeof value !== "string") return { text: "", truncated: false };
  const trimmed = value.trim();
  const text = options.collapseWhitespace ? trimmed.replace(/\s+/g, " ") : trimmed;
  return {
    text: text.slice(-MAX_LIVE_TRANSCRIPT_PREVIEW_CHARS),
    truncated: text.length > MAX_LIVE_TRANSCRIPT_PREVIEW_CHARS,
  };
}

export interface LiveTranscriptPreviewPublisher {
  update(text: unknown, options?: { final?: boolean }): void;
  flush(): void;
  dispose(): void;
}

interface PreviewUpdate {
  text: string;
  final: boolean;
}

/** Hands partial transcripts on at most once per delay; a final one at once, a repeat never. */
export function createLiveTranscriptPreviewPublisher(
  publish: (text: string, state: { final: boolean }) => void,
  options: { delayMs?: number } = {},
): LiveTranscriptPreviewPublisher {
  if (typeof publish !== "function") throw new TypeError("publish must be a function.");
  const { delayMs = PREVIEW_DELAY_MS } = options;
  let published: PreviewUpdate = { text: "", final: false };
  let pending: PreviewUpdate | null = null;
  let timer: ReturnType<typeof setTimeout> | null = null;

  const repeatsPublished = (update: PreviewUpdate) =>
    update.text === published.text && update.final === published.final;

  function flush(): void {
    if (timer !== null) clearTimeout(timer);
    timer = null;
    const update = pending;
    pending = null;
    if (!update || repeatsPublished(update)) return;
    published = update;
    publish(update.text, { final: update.final });
  }

  return {
    update(text, { final = false } = {}) {
      const update = { text: typeof text === "string" ? text : "", final: final === true };
      if (!pending && repeatsPublished(update)) return;
      pending = update;
      if (update.final) flush();
      else timer ??= setTimeout(flush, Math.max(delayMs, 0));
    },
    flush,
    dispose: flush,
  };
}
