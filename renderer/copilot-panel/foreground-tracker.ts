import { useEffect } from "react";
import {
  buildForegroundIdentityKey,
  isOwnAppWindow,
  isUsableWindowInfo,
} from "../../src/shared/copilot/window-identity.ts";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import type { ActiveWindowInfo } from "../../src/shared/native/active-window-info.ts";
import { refreshScreenshotSources } from "./context/screenshot-sources.ts";
import {
  clearSelectedTextOnWindowChange,
  mergeSelectedTextCapture,
} from "./context/selected-text-context.ts";
import { findForegroundSourceSuggestion } from "./context/source-matching.ts";
import { patch, useCopilotPanelStore } from "./tabs/copilot-panel-store.ts";

const { getState } = useCopilotPanelStore;

const POLL_MS = 1200;
const UNCHANGED_POLL_MS = 3500;
const UNUSABLE_POLL_MS = 10_000;
/** So many looks in a row without news make the next one wait longer. */
const PATIENCE = 3;
const SOURCE_REFRESH_MIN_MS = 2500;
const SELECTED_TEXT_MIN_MS = 1200;

const NO_TEXT_FIELDS = "input[type=button], input[type=checkbox], input[type=radio]";

export function isUserTyping(): boolean {
  const element = document.activeElement;
  if (!document.hasFocus() || !(element instanceof HTMLElement)) return false;
  return (
    element.isContentEditable ||
    (element.matches("textarea, input") && !element.matches(NO_TEXT_FIELDS))
  );
}

/** Null also where no window can be read. */
async function readForegroundWindow(): Promise<ActiveWindowInfo | null> {
  const window = await bridge()
    .getActiveWindowInfo()
    .catch(() => null);
  return isUsableWindowInfo(window) ? window : null;
}

/**
 * Keeps the open tab in step with the window in front of which the panel stands: its selected text,
 * and the source that shows it. Looks one after the other, and seldom while nothing happens.
 */
export function trackForegroundWindow(): () => void {
  let unchanged = 0;
  let unusable = 0;
  let lastKey = "";
  let isListOld = false;
  let lastSourceRefreshMs = Number.NEGATIVE_INFINITY;
  let lastSelectedTextMs = Number.NEGATIVE_INFINITY;
  let isLooking = false;
  let isStopped = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const suggest = (activeSourceSuggestionId: string) => patch({ activeSourceSuggestionId });
  const startAfresh = () => {
    unchanged = 0;
    unusable = 0;
    lastKey = "";
    lastSelectedTextMs = Number.NEGATIVE_INFINITY;
  };

  async function followWindow(window: ActiveWindowInfo): Promise<void> {
    patch(clearSelectedTextOnWindowChange(getState(), window));
    const key = buildForegroundIdentityKey(window);
    const isNew = key !== lastKey;
    lastKey = key;
    unchanged = isNew ? 0 : unchanged + 1;
    isListOld ||= isNew;
    if (isListOld && Date.now() - lastSourceRefreshMs >= SOURCE_REFRESH_MIN_MS) {
      isListOld = false;
      lastSourceRefreshMs = Date.now();
      await refreshScreenshotSources();
    }
    if (isStopped) return;
    // Each time: the list may have come late, from a listing that was running already.
    suggest(findForegroundSourceSuggestion(window, getState().availableScreenshotSources));
  }

  async function followSelectedText(): Promise<void> {
    if (Date.now() - lastSelectedTextMs < SELECTED_TEXT_MIN_MS) return;
    lastSelectedTextMs = Date.now();
    // Through the clipboard it would use the user's own, every second.
    const capture = await bridge().captureSelectedText({ allowClipboardFallback: false });
    if (!isStopped) patch(mergeSelectedTextCapture(getState(), capture));
  }

  async function look(): Promise<void> {
    const window = await readForegroundWindow();
    if (isStopped) return;
    if (!window || isOwnAppWindow(window)) {
      unusable = window ? 0 : unusable + 1;
      unchanged = 0;
      suggest("");
      return;
    }
    unusable = 0;
    await followWindow(window);
    if (!isStopped) await followSelectedText();
  }

  async function poll(): Promise<void> {
    clearTimeout(timer);
    if (isStopped || isLooking || document.hidden) return;
    if (isUserTyping()) {
      unchanged += 1;
    } else {
      isLooking = true;
      await look().catch(() => {});
      isLooking = false;
    }
    if (isStopped || document.hidden) return;
    const wait =
      unusable >= PATIENCE ? UNUSABLE_POLL_MS : unchanged >= PATIENCE ? UNCHANGED_POLL_MS : POLL_MS;
    timer = setTimeout(poll, wait);
  }

  const followVisibility = () => {
    clearTimeout(timer);
    if (document.hidden) return;
    startAfresh();
    void poll();
  };
  document.addEventListener("visibilitychange", followVisibility);
  void poll();
  return () => {
    if (isStopped) return;
    isStopped = true;
    clearTimeout(timer);
    document.removeEventListener("visibilitychange", followVisibility);
    suggest("");
  };
}

export function useForegroundWindowTracker(): void {
  const isNeeded = useCopilotPanelStore((panel) => panel.hadSession && panel.phase !== "loading");
  const activeTabId = useCopilotPanelStore((panel) => panel.activeTabId);
  const phase = useCopilotPanelStore((panel) => panel.phase);
  const refreshToken = useCopilotPanelStore((panel) => panel.selectedTextRefreshToken);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these has it look afresh
  useEffect(
    () => (isNeeded ? trackForegroundWindow() : undefined),
    [isNeeded, activeTabId, phase, refreshToken],
  );
}
