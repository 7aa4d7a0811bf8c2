import type { DesktopSource } from "../../../src/shared/copilot/desktop-sources.ts";
import type { PanelScreenshot } from "../../../src/shared/copilot/panel-messages.ts";
import { splitSourceName } from "../../../src/shared/copilot/split-source-name.ts";
import {
  isOwnAppSource,
  normalizeSourceText,
  windowHandleFromSourceId,
} from "../../../src/shared/copilot/window-identity.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { patchTab, useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import type { CopilotPanelTab } from "../tabs/copilot-panel-tab.ts";
import { findSameSource } from "./source-matching.ts";

const { getState } = useCopilotPanelStore;

export const NO_CAPTURE_ERROR = { sourceCaptureErrorSourceId: "", sourceCaptureErrorMessage: "" };

export function getScreenshotDisplayName(
  source: Pick<PanelScreenshot, "type" | "name" | "appName" | "windowTitle">,
): string {
  const name = trimmed(source.name);
  if (source.type === "screen") return name || "Entire screen";
  const fromName = splitSourceName(name);
  const appName = trimmed(source.appName) || fromName.appName;
  const title = trimmed(source.windowTitle) || fromName.windowTitle;
  const isTwoNames =
    appName && title && normalizeSourceText(appName) !== normalizeSourceText(title);
  return isTwoNames ? `${appName} - ${title}` : appName || title || "Window";
}

function toSourceEntry(source: DesktopSource): PanelScreenshot {
  const sourceId = trimmed(source.id);
  return {
    sourceId,
    name: trimmed(source.name) || "Unnamed source",
    type: /^screen:/i.test(sourceId) ? "screen" : "window",
    appName: trimmed(source.appName),
    windowTitle: trimmed(source.windowTitle),
    hwnd: trimmed(source.hwnd) || windowHandleFromSourceId(sourceId) || null,
    appIconDataUrl: trimmed(source.appIconDataUrl),
    dataUrl: "",
  };
}

function keyOf({ type, sourceId, name, hwnd, appName, windowTitle }: PanelScreenshot): string {
  if (type === "screen") return `screen:${normalizeSourceText(name) || sourceId}`;
  if (hwnd) return `window-hwnd:${hwnd}`;
  const [app, title] = [appName, windowTitle].map((text) => normalizeSourceText(text || name));
  return `window-meta:${app}::${title}`;
}

function toSourceEntries(sources: readonly DesktopSource[]): PanelScreenshot[] {
  const entries = new Map<string, PanelScreenshot>();
  for (const entry of sources.map(toSourceEntry)) {
    if (!entry.sourceId || isOwnAppSource(entry) || entries.has(keyOf(entry))) continue;
    entries.set(keyOf(entry), entry);
  }
  return [...entries.values()];
}

/** A screenshot from a hotkey has an id of its own until it meets its window in a listing. */
function relink<Screenshot extends PanelScreenshot>(
  screenshots: readonly Screenshot[],
  entries: readonly PanelScreenshot[],
): Screenshot[] {
  return screenshots.map((screenshot) => {
    const entry = findSameSource(entries, screenshot);
    if (!entry) return screenshot;
    return {
      ...screenshot,
      sourceId: entry.sourceId,
      type: entry.type,
      name: getScreenshotDisplayName(entry),
      appName: screenshot.appName || entry.appName,
      windowTitle: screenshot.windowTitle || entry.windowTitle,
      hwnd: screenshot.hwnd || entry.hwnd,
      appIconDataUrl: screenshot.appIconDataUrl || entry.appIconDataUrl,
    };
  });
}

function withListing(tab: CopilotPanelTab, entries: PanelScreenshot[]) {
  const isListed = entries.some(({ sourceId }) => sourceId === tab.activeSourceSuggestionId);
  return {
    availableScreenshotSources: entries,
    screenshots: relink(tab.screenshots, entries),
    defaultScreenshots: relink(tab.defaultScreenshots, entries),
    activeSourceSuggestionId: isListed ? tab.activeSourceSuggestionId : "",
  };
}

/** Lists what can be captured now. Returns at once while another listing of the tab runs. */
export async function refreshScreenshotSources(tabId = getState().activeTabId): Promise<void> {
  const tab = getState().tabsById[tabId];
  if (!tab || tab.sourceRefreshInFlight) return;
  patchTab(tabId, { sourceRefreshInFlight: true, ...NO_CAPTURE_ERROR });
  try {
    const sources = await bridge().getDesktopSources(["window", "screen"], {
      includeThumbnails: false,
      includeWindowMeta: true,
      includeWindowIcons: true,
    });
    const current = getState().tabsById[tabId];
    if (current) patchTab(tabId, withListing(current, toSourceEntries(sources)));
  } catch {
    patchTab(tabId, { availableScreenshotSources: [], ...NO_CAPTURE_ERROR });
  } finally {
    patchTab(tabId, { sourceRefreshInFlight: false });
  }
}
