/*
 * Turns a value of unknown shape into a list of complete screenshots, in their original order and
 * without repeats. Each entry is checked and filled in first, then accepted until the limit is
 * reached.
 */
import { trimmed } from "../../../src/shared/trimmed.ts";
import { isFiniteNumber, isRecord } from "../../../src/shared/value-kinds.ts";
import type { CapturedScreenshot } from "../tabs/copilot-panel-tab.ts";

export const MAX_SCREENSHOTS = 6;

export const isImageDataUrl = (value: unknown): boolean => trimmed(value).startsWith("data:image/");

/** Null without a picture. `index` is the entry's place in its list, for one without an id. */
function normalizePanelScreenshot(
  entry: Partial<CapturedScreenshot> | null,
  index: number,
): CapturedScreenshot | null {
  if (!isRecord(entry) || !isImageDataUrl(entry.dataUrl)) return null;
  const { capturedAtMs } = entry;
  // A missing, negative or non-finite time is replaced by the present one; zero is kept.
  const isDated = isFiniteNumber(capturedAtMs) && capturedAtMs >= 0;
  return {
    sourceId: trimmed(entry.sourceId) || `screenshot-${index + 1}`,
    name: trimmed(entry.name) || "Screenshot",
    type: entry.type === "screen" ? "screen" : "window",
    appName: trimmed(entry.appName),
    windowTitle: trimmed(entry.windowTitle),
    hwnd: trimmed(entry.hwnd) || null,
    appIconDataUrl: trimmed(entry.appIconDataUrl),
    dataUrl: trimmed(entry.dataUrl),
    capturedAtMs: isDated ? Math.round(capturedAtMs) : Date.now(),
  };
}

export function normalizePanelScreenshots(entries: unknown): CapturedScreenshot[] {
  if (!Array.isArray(entries)) return [];
  const accepted = new Map<string, CapturedScreenshot>();
  for (const [index, entry] of entries.entries()) {
    const screenshot = normalizePanelScreenshot(entry, index);
    // The picture is part of the key, so two different pictures of one source both stay.
    const key = `${screenshot?.sourceId}::${screenshot?.dataUrl}`;
    if (screenshot && !accepted.has(key)) accepted.set(key, screenshot);
    // Only accepted entries count towards the limit. The index counts rejected ones too, so an
    // entry without an id in third place becomes "screenshot-3" even when it is the first
    // accepted.
    if (accepted.size === MAX_SCREENSHOTS) break;
  }
  return [...accepted.values()];
}
