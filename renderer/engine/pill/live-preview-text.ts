import { DEFAULT_VALUE_LIMITS } from "../../../src/shared/ipc/value-limits.ts";

const MAX_LENGTH = DEFAULT_VALUE_LIMITS.maxStringLength;

/**
 * The end of a transcript that has grown longer than a message may be. The whole state would
 * otherwise be refused, and the pill would stand still for the rest of a long dictation.
 */
export function fitLivePreviewText(transcript: string): string {
  const text = transcript.trim();
  if (text.length <= MAX_LENGTH) return text;
  const end = text.slice(-MAX_LENGTH + 1);
  return `…${end.slice(end.search(/\s/) + 1)}`;
}
