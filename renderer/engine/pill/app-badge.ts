import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import type { OverlayAppBadge } from "../../../src/shared/overlay/overlay-session.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import type { ScreenshotSeed } from "../copilot/copilot-context.ts";
import { scoreSource, tokenize } from "../copilot/window-matching.ts";

/** A window or screen that can be captured. */
export type DesktopSource = {
  id: string;
  name: string;
  hwnd?: string | null;
  thumbnailDataUrl?: string | null;
  appName?: string;
  appIconDataUrl?: string;
};

type WindowInfo = Pick<ActiveWindowInfo, "title" | "processName" | "hwnd"> | null;
type BadgeSeed = Pick<ScreenshotSeed, "name" | "appName" | "appIconDataUrl"> | null;

/** What the pill shows of the application that a request is about. */
export function buildCopilotAppBadge(window: WindowInfo, seed: BadgeSeed): OverlayAppBadge {
  const iconDataUrl = trimmed(seed?.appIconDataUrl);
  const name =
    trimmed(seed?.appName) ||
    trimmed(window?.processName) ||
    trimmed(seed?.name) ||
    trimmed(window?.title);
  const label = name || "Copilot";
  return {
    iconDataUrl,
    label,
    letter: [...label][0]?.toUpperCase() ?? "C",
    loading: !iconDataUrl && !name && !seed,
  };
}

function belongsTo(source: DesktopSource, hwnd: string): boolean {
  const windowId = `window:${hwnd}`;
  return (
    trimmed(source.hwnd) === hwnd || source.id === windowId || source.id.startsWith(`${windowId}:`)
  );
}

function findBestScored(window: WindowInfo, sources: readonly DesktopSource[]) {
  const titleWords = tokenize(window?.title);
  const appWords = tokenize(window?.processName);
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
  window: WindowInfo,
  sources: readonly DesktopSource[],
): ScreenshotSeed {
  if (sources.length === 0) throw new Error("No desktop sources available.");
  const hwnd = trimmed(window?.hwnd);
  const title = trimmed(window?.title).toLowerCase();
  const source =
    (hwnd && sources.find((candidate) => belongsTo(candidate, hwnd))) ||
    (title && sources.find(({ name }) => trimmed(name).toLowerCase() === title)) ||
    findBestScored(window, sources);
  if (!source) throw new Error("Active window source not found.");
  return {
    sourceId: source.id,
    name: source.name || "Screenshot",
    type: source.id.startsWith("screen:") ? "screen" : "window",
    dataUrl: source.thumbnailDataUrl ?? "",
    appName: source.appName ?? "",
    appIconDataUrl: source.appIconDataUrl ?? "",
  };
}
