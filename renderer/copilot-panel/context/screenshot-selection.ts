/*
 * Captures windows and screens through the bridge and keeps the resulting pictures in a tab's
 * selection and, after a refresh, in its defaults. Adding and refreshing share captureOrFindAgain,
 * which tries the known source and, if that is gone, a replacement from a new listing. The
 * in-flight flag and the list of refreshing ids serve as locks: they are set before the first
 * await, and isCapturing reads both. Removing and resetting don't wait for these locks, so a
 * finished capture has to read the tab again before it writes.
 */
import type { ThumbnailSize } from "../../../src/shared/copilot/desktop-sources.ts";
import type { PanelScreenshot } from "../../../src/shared/copilot/panel-messages.ts";
import { isImageDataUrl, MAX_SCREENSHOTS } from "../../../src/shared/copilot/panel-payloads.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { patch, patchTab, useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import type { CapturedScreenshot, CopilotPanelTab } from "../tabs/copilot-panel-tab.ts";
import {
  getScreenshotDisplayName,
  NO_CAPTURE_ERROR,
  refreshScreenshotSources,
} from "./screenshot-sources.ts";
import { findReplacement, findSameSource } from "./source-matching.ts";

// The user may open another tab, or close this one, while a window is captured: everything here
// writes to the tab in which it began, with what that tab holds by then.

const { getState } = useCopilotPanelStore;

const SCREENSHOT_SIZE: ThumbnailSize = { width: 1280, height: 720 };
const ADD_FAILURE = "This source could not be captured.";
const REFRESH_FAILURE = "This screenshot could not be refreshed.";

/** Those that come with a session were taken just now. */
export const dateScreenshots = (screenshots: readonly PanelScreenshot[]): CapturedScreenshot[] =>
  screenshots.map((screenshot) => ({ ...screenshot, capturedAtMs: Date.now() }));

/** One capture or refresh at a time. */
export const isCapturing = (
  tab: Pick<CopilotPanelTab, "screenshotCaptureInFlight" | "screenshotRefreshSourceIds">,
): boolean => tab.screenshotCaptureInFlight || tab.screenshotRefreshSourceIds.length > 0;

interface CaptureOutcome {
  /** Another one than asked for when that was gone and has been found again. */
  entry: PanelScreenshot;
  /**
   * Empty when the capture failed; the message may then say why.
   */
  dataUrl: string;
  message: string;
}

/**
 * Anything other than an image data URL becomes an empty string, so callers need only one test for
 * failure. A rejected bridge call is not caught here but in the add and refresh functions. The
 * reason is passed on for captureOrFindAgain to read.
 */
async function capture(entry: PanelScreenshot) {
  const { sourceId } = entry;
  const answer = await bridge().captureDesktopSourceThumbnail({
    sourceId,
    thumbnailSize: SCREENSHOT_SIZE,
  });
  const { thumbnailDataUrl, message, reason } = answer;
  return {
    entry,
    dataUrl: isImageDataUrl(thumbnailDataUrl) ? thumbnailDataUrl : "",
    message,
    reason,
  };
}

/** A window that was closed and opened again has another id: it is looked up once more. */
async function captureOrFindAgain(
  tabId: string,
  entry: PanelScreenshot,
  onFoundAgain?: (sourceId: string) => void,
): Promise<CaptureOutcome> {
  const outcome = await capture(entry);
  // Only a missing source is worth a new listing; a window that is there but gave no picture keeps
  // its first outcome.
  if (outcome.dataUrl || outcome.reason !== "source-unavailable") return outcome;
  await refreshScreenshotSources(tabId);
  // The listing is written to the tab, so it is read from the store after the wait. If the tab was
  // closed meanwhile, the list is empty and the first outcome stands.
  const sources = getState().tabsById[tabId]?.availableScreenshotSources ?? [];
  const found = findReplacement(sources, entry);
  if (!found) return outcome;
  // Called before the second capture, so the new id can be shown as refreshing while it runs. That
  // capture is final: it starts no further lookup.
  onFoundAgain?.(found.sourceId);
  return capture(found);
}

const toScreenshot = ({ entry, dataUrl }: CaptureOutcome): CapturedScreenshot => ({
  ...entry,
  name: getScreenshotDisplayName(entry),
  dataUrl,
  capturedAtMs: Date.now(),
});

export async function addScreenshotBySourceId(id: string): Promise<void> {
  const sourceId = id.trim();
  const { activeTabId: tabId, tabsById } = getState();
  const tab = tabsById[tabId];
  // No await comes between this check and setting the flag below, so of two quick calls only the
  // first gets through.
  if (!tab || tab.isSubmitting || isCapturing(tab)) return;
  if (tab.screenshots.length >= MAX_SCREENSHOTS) return;
  if (tab.screenshots.some((screenshot) => screenshot.sourceId === sourceId)) return;
  const entry = tab.availableScreenshotSources.find((source) => source.sourceId === sourceId);
  if (!entry) return;

  const fail = (failedId: string, message: string) =>
    patchTab(tabId, { sourceCaptureErrorSourceId: failedId, sourceCaptureErrorMessage: message });
  patchTab(tabId, { screenshotCaptureInFlight: true, ...NO_CAPTURE_ERROR });
  try {
    const outcome = await captureOrFindAgain(tabId, entry);
    if (outcome.dataUrl) {
      // The user can remove a screenshot during the capture, so the new one is appended to the
      // present list, not to the one read at the start.
      const screenshots = getState().tabsById[tabId]?.screenshots ?? [];
      patchTab(tabId, {
        screenshots: [...screenshots, toScreenshot(outcome)],
        ...NO_CAPTURE_ERROR,
      });
    } else {
      // The outcome may carry the id of the replacement, which is the one in the new listing.
      // After an exception only the id asked for is known.
      fail(outcome.entry.sourceId, outcome.message || ADD_FAILURE);
    }
  } catch {
    fail(sourceId, ADD_FAILURE);
  } finally {
    // Runs after failures too; with the flag left on, isCapturing would refuse further captures in
    // this tab.
    patchTab(tabId, { screenshotCaptureInFlight: false });
  }
}

function withoutKeys<Value>(
  record: Readonly<Record<string, Value>>,
  keys: readonly string[],
): Record<string, Value> {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)));
}

/**
 * Swaps the picture in place, so the order of the list stays. Gives false when the screenshot was
 * removed during the capture, and the fresh picture is then dropped.
 */
function replaceScreenshot(tabId: string, old: CapturedScreenshot, fresh: CapturedScreenshot) {
  const tab = getState().tabsById[tabId];
  // A listing may have given it another id meanwhile.
  const current = tab && findSameSource(tab.screenshots, old);
  if (!current) return false;
  // A window found again has a new id, so an error may be stored under either one. If window:3:0
  // came back as window:9:0, both entries go.
  const errors = withoutKeys(tab.screenshotRefreshErrorBySourceId, [old.sourceId, fresh.sourceId]);
  return patchTab(tabId, {
    screenshots: tab.screenshots.map((shot) => (shot === current ? fresh : shot)),
    // Both lists are linked to the same listing, so here the id alone tells.
    defaultScreenshots: tab.defaultScreenshots.map((shot) =>
      shot.sourceId === current.sourceId ? fresh : shot,
    ),
    screenshotRefreshErrorBySourceId: errors,
  });
}

/** True when there is a new picture. The old one stays otherwise. */
export async function refreshScreenshotBySourceId(
  id: string,
  fromRefreshAll = false,
  tabId = getState().activeTabId,
): Promise<boolean> {
  const sourceId = id.trim();
  const tab = getState().tabsById[tabId];
  const screenshot = tab?.screenshots.find((shot) => shot.sourceId === sourceId);
  if (!tab || !sourceId || !screenshot) return false;
  // During a refresh of all, the caller has already marked this id as refreshing, so the full
  // isCapturing check would refuse it. Only the flag for adding is tested in that case.
  if (tab.isSubmitting || tab.screenshotCaptureInFlight) return false;
  if (!fromRefreshAll && isCapturing(tab)) return false;

  // Ids that this call has marked itself, at most the one asked for and a replacement. An id that
  // was marked before is not added, so the cleanup leaves it to whoever marked it.
  const ownIds: string[] = [];
  const showAsRefreshing = (refreshedId: string) => {
    const refreshing = getState().tabsById[tabId]?.screenshotRefreshSourceIds ?? [];
    if (refreshing.includes(refreshedId)) return;
    ownIds.push(refreshedId);
    patchTab(tabId, { screenshotRefreshSourceIds: [...refreshing, refreshedId] });
  };
  const fail = (message: string) => {
    const errors = getState().tabsById[tabId]?.screenshotRefreshErrorBySourceId;
    // Filed under the id asked for, even when a replacement was tried.
    patchTab(tabId, { screenshotRefreshErrorBySourceId: { ...errors, [sourceId]: message } });
    return false;
  };
  showAsRefreshing(sourceId);
  patchTab(tabId, {
    screenshotRefreshErrorBySourceId: withoutKeys(tab.screenshotRefreshErrorBySourceId, [sourceId]),
  });
  try {
    // The listing is searched first because the screenshot may carry an id that is out of date;
    // without a match the screenshot itself serves as the entry.
    const entry = findReplacement(tab.availableScreenshotSources, screenshot) ?? screenshot;
    const outcome = await captureOrFindAgain(tabId, entry, showAsRefreshing);
    if (!outcome.dataUrl) return fail(outcome.message || REFRESH_FAILURE);
    return replaceScreenshot(tabId, screenshot, toScreenshot(outcome));
  } catch (error) {
    return fail((error instanceof Error && error.message) || REFRESH_FAILURE);
  } finally {
    // In a refresh of all, the caller overwrites the marks before the next screenshot and clears
    // them at the end.
    if (!fromRefreshAll) {
      const refreshing = getState().tabsById[tabId]?.screenshotRefreshSourceIds ?? [];
      const others = refreshing.filter((refreshedId) => !ownIds.includes(refreshedId));
      patchTab(tabId, { screenshotRefreshSourceIds: others });
    }
  }
}

export async function refreshAllScreenshots(): Promise<void> {
  const { activeTabId: tabId, tabsById } = getState();
  const tab = tabsById[tabId];
  if (!tab || tab.isSubmitting || isCapturing(tab)) return;
  patchTab(tabId, { screenshotRefreshErrorBySourceId: {} });
  // Walks the list as it was at the start, one capture after another. A screenshot removed
  // meanwhile is no longer found by its id and is skipped, and a failed capture is stored as an
  // error, so the rest still get their turn.
  for (const { sourceId } of tab.screenshots) {
    patchTab(tabId, { screenshotRefreshSourceIds: [sourceId] });
    await refreshScreenshotBySourceId(sourceId, true, tabId);
  }
  patchTab(tabId, { screenshotRefreshSourceIds: [] });
}

export function removeScreenshotBySourceId(id: string): void {
  const sourceId = id.trim();
  const { screenshots, screenshotRefreshErrorBySourceId } = getState();
  if (!sourceId) return;
  // The defaults are left alone, so Reset can bring a removed screenshot back.
  patch({
    screenshots: screenshots.filter((screenshot) => screenshot.sourceId !== sourceId),
    screenshotRefreshErrorBySourceId: withoutKeys(screenshotRefreshErrorBySourceId, [sourceId]),
  });
}

/** Back to what the session brought; the selected text is then read anew. */
export function resetContextSelection(): void {
  const { defaultScreenshots, selectedTextRefreshToken } = getState();
  // The suppressed text is cleared as well, because a text that was taken off would otherwise stay
  // off when it is read again. Raising the token by one, say from 3 to 4, makes each reset a
  // distinct request.
  patch({
    screenshots: [...defaultScreenshots],
    selectedTextContext: null,
    suppressedSelectedTextContext: null,
    selectedTextRefreshToken: selectedTextRefreshToken + 1,
    ...NO_CAPTURE_ERROR,
  });
}
