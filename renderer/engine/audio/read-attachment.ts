import type { BinaryAttachment } from "../../../src/shared/history/history-entry-payload.ts";

/** Takes some milliseconds, however short the file is: the browser keeps it in another process. */
export async function readAttachment(file: Blob): Promise<BinaryAttachment> {
  return { mimeType: file.type, bytes: new Uint8Array(await file.arrayBuffer()) };
}
