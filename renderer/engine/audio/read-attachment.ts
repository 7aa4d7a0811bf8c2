import type { BinaryAttachment } from "../../../src/shared/history/history-entry-payload.ts";
import { RICH_MEDIA_VALUE_LIMITS } from "../../../src/shared/ipc/value-limits.ts";

/** Takes some milliseconds, however short the file is: the browser keeps it in another process. */
export async function readAttachment(file: Blob): Promise<BinaryAttachment> {
  return { mimeType: file.type, bytes: new Uint8Array(await file.arrayBuffer()) };
}

/**
 * For a channel that would refuse a whole record over a sound that is too large. Of a long WAV the
 * controller has a copy on the disk; other recordings can be heard from their beginning.
 */
export async function readSound(recording: Blob): Promise<BinaryAttachment | null> {
  const { maxBinaryBytes } = RICH_MEDIA_VALUE_LIMITS;
  const { size, type } = recording;
  if (size > maxBinaryBytes && type === "audio/wav") return null;
  return readAttachment(recording.slice(0, maxBinaryBytes, type));
}
