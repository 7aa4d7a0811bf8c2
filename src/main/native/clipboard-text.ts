/*
 * Reads the clipboard's text, trimmed first and then cut to 12,000 UTF-16 units; a failed read
 * gives an empty string.
 */
import type { Clipboard } from "electron";

const MAX_CLIPBOARD_CHARS = 12_000;

export async function readClipboardTextSafe(
  clipboard: Pick<Clipboard, "readText">,
): Promise<string> {
  try {
    return normalizeClipboardText(await clipboard.readText());
  } catch {
    return "";
  }
}

function normalizeClipboardText(value: unknown): string {
  return String(value ?? "")
    .trim()
    .slice(0, MAX_CLIPBOARD_CHARS);
}
