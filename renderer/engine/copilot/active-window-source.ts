import type { DesktopSource } from "../../../src/shared/copilot/desktop-sources.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { scoreSource, tokenize } from "./window-matching.ts";

/** The window that a spoken question is about, as it can be captured. */
export interface ScreenshotSeed {
  sourceId: string;
  name: string;
  type: "window" | "screen";
  /** Empty until a picture was taken. */
  dataUrl: string;
  appName: string;
  appIconDataUrl: string;
}

export type WindowNames = Pick<ActiveWindowInfo, "title" | "processName" | "hwnd">;

const lowerCase = (text: unknown): string => trimmed(text).toLowerCase();

function belongsTo({ id, hwnd }: DesktopSource, handle: string): boolean {
  const windowId = `window:${handle}`;
  const sourceId = lowerCase(id);
  return lowerCase(hwnd) === handle || sourceId === windowId || sourceId.startsWith(`${windowId}:`);
}

function findBestScored(
  window: WindowNames | null,
  sources: readonly DesktopSource[],
): DesktopSource | undefined {
  const titleWords = tokenize(window?.title);
  const appInTitle = window?.title.split(" - ").at(-1) ?? "";
  const appWords = tokenize(`${window?.processName ?? ""} ${appInTitle}`);
  let best: DesktopSource | undefined;
  let bestScore = 0;
  for (const source of sources) {
    const score = scoreSource(source, titleWords, appWords);
    if (score > bestScore) {
      best = source;
      bestScore = score;
    }
  }
  return best;
}

/** Finds the source that shows the given window: by handle, by title, by the words they share. */
export function selectScreenshotFromSources(
  window: WindowNames | null,
  sources: readonly DesktopSource[],
): ScreenshotSeed {
  if (sources.length === 0) throw new Error("No desktop sources available.");
  const handle = lowerCase(window?.hwnd);
  const title = lowerCase(window?.title);
  const source =
    (handle && sources.find((candidate) => belongsTo(candidate, handle))) ||
    (title && sources.find(({ name }) => lowerCase(name) === title)) ||
    findBestScored(window, sources);
  if (!source) throw new Error("Active window source not found.");
  return normalizeScreenshotSource(source);
}

export const isScreen = ({ id }: DesktopSource): boolean => lowerCase(id).startsWith("screen:");

export const normalizeScreenshotSource = (source: DesktopSource): ScreenshotSeed => ({
  sourceId: source.id,
  name: source.name || "Screenshot",
  type: isScreen(source) ? "screen" : "window",
  dataUrl: source.thumbnailDataUrl ?? "",
  appName: source.appName,
  appIconDataUrl: source.appIconDataUrl,
});

/** The window in front; null where the system doesn't tell. */
export async function readFrontWindow(): Promise<ActiveWindowInfo | null> {
  try {
    const window = await bridge().getActiveWindowInfo();
    const names = [window.title, window.processName, window.hwnd];
    return names.some((name) => trimmed(name) !== "") || window.pid !== null ? window : null;
  } catch {
    return null;
  }
}

/** The window by name and icon, among all that can be captured. Its picture is drawn on demand. */
export async function findWindowSource(window: WindowNames | null): Promise<ScreenshotSeed> {
  // No list could tell which one it is, and some systems ask the user before they give one.
  if (!window) throw new Error("Active window source not found.");
  const options = { includeThumbnails: false, includeWindowMeta: true, includeWindowIcons: true };
  const sources = await bridge().getDesktopSources(["window"], options);
  return selectScreenshotFromSources(window, sources);
}

export async function photographSource(seed: ScreenshotSeed): Promise<ScreenshotSeed> {
  const { sourceId } = seed;
  const picture = await bridge().captureDesktopSourceThumbnail({ sourceId });
  if (!picture.thumbnailDataUrl) throw new Error(picture.message);
  return { ...seed, dataUrl: picture.thumbnailDataUrl };
}
