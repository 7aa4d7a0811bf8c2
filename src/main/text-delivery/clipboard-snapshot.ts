import { type ClipboardBookmark, ClipboardItem, clipboard } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";

type ClipboardPayload = Blob | ClipboardBookmark;

type ClipboardSnapshot = {
  items: Record<string, ClipboardPayload>[];
  /** Why some format could not be read. Such a snapshot must not be written back: it has gaps. */
  errors: string[];
};

/** Copies every format, so that the clipboard can be put back after something else was on it. */
export async function takeClipboardSnapshot(): Promise<ClipboardSnapshot> {
  const snapshot: ClipboardSnapshot = { items: [], errors: [] };
  let available: ClipboardItem[];
  try {
    available = await clipboard.read();
  } catch (error) {
    snapshot.errors.push(`availableFormats: ${errorMessage(error)}`);
    return snapshot;
  }
  for (const item of available) {
    const payloads: Record<string, ClipboardPayload> = {};
    for (const format of item.types) {
      try {
        payloads[format] = await item.getType(format);
      } catch (error) {
        snapshot.errors.push(`readBuffer(${format}): ${errorMessage(error)}`);
      }
    }
    if (Object.keys(payloads).length > 0) snapshot.items.push(payloads);
  }
  return snapshot;
}

/** Answers why the clipboard could not be put back, or null. */
export async function restoreClipboard(snapshot: ClipboardSnapshot): Promise<string | null> {
  if (snapshot.errors[0]) return snapshot.errors[0];
  if (snapshot.items.length === 0) {
    try {
      clipboard.clear();
      return null;
    } catch (error) {
      return `clear: ${errorMessage(error)}`;
    }
  }
  try {
    await clipboard.write(snapshot.items.map((payloads) => new ClipboardItem(payloads)));
    return null;
  } catch (error) {
    const formats = snapshot.items.flatMap(Object.keys).join(", ");
    return `writeBuffer(${formats}): ${errorMessage(error)}`;
  }
}
