import type {
  CopilotPanelTabsSnapshot,
  StoredCopilotTab,
} from "../../../src/shared/copilot/stored-tabs.ts";
import { fieldsOf, isFiniteNumber, isRecord } from "../../../src/shared/value-kinds.ts";
import {
  type ConversationTurn,
  type CopilotPanelTab,
  createTab,
  EMPTY_TAB_FIELDS,
  isBlankTab,
  TAB_FIELD_NAMES,
  type TabFields,
} from "./copilot-panel-tab.ts";
import { createTabId, MAX_TABS, type OpenTabs, tabsInOrder } from "./open-tabs.ts";

/** Ends with the page, or must never reach a file: pictures, selected text, sound. */
const NEVER_STORED = [
  "sessionId",
  "isSubmitting",
  "sourceRefreshInFlight",
  "screenshotCaptureInFlight",
  "screenshotRefreshSourceIds",
  "screenshotRefreshErrorBySourceId",
  "streamState",
  "screenshots",
  "defaultScreenshots",
  "availableScreenshotSources",
  "selectedTextContext",
  "suppressedSelectedTextContext",
  "selectedTextRefreshToken",
] as const satisfies (keyof TabFields)[];

const RESET_FIELDS: Partial<TabFields> = Object.fromEntries(
  NEVER_STORED.map((name) => [name, EMPTY_TAB_FIELDS[name]]),
);

function withoutWhatEnds<Tab extends TabFields>(tab: Tab): Tab {
  const { historySeed } = tab;
  return {
    ...tab,
    ...RESET_FIELDS,
    historySeed: historySeed && { ...historySeed, screenshotDataUrl: null, audio: null },
  };
}

const isTurn = (value: unknown): value is ConversationTurn =>
  isRecord(value) && typeof (value.role === "user" ? value.text : value.content) === "string";

/** A file may have been damaged or edited; what doesn't fit would break the views. */
function fits(name: keyof TabFields, value: unknown): boolean {
  const empty = EMPTY_TAB_FIELDS[name];
  if (name === "conversationHistory") return Array.isArray(value) && value.every(isTurn);
  if (Array.isArray(empty)) return Array.isArray(value);
  return typeof empty === "object" ? isRecord(value) : typeof value === typeof empty;
}

/** Null for what is no conversation. */
function restorePersistedTab(stored: unknown): CopilotPanelTab | null {
  if (!isRecord(stored)) return null;
  const { tabId, title, createdAt, updatedAt, unread } = stored;
  const known: Partial<TabFields> = Object.fromEntries(
    TAB_FIELD_NAMES.filter((name) => fits(name, stored[name])).map((name) => [name, stored[name]]),
  );
  const now = Date.now();
  const created = createTab(typeof tabId === "string" && tabId ? tabId : createTabId(), now, known);
  const tab: CopilotPanelTab = {
    ...withoutWhatEnds(created),
    title: typeof title === "string" && title ? title : created.title,
    createdAt: isFiniteNumber(createdAt) ? createdAt : now,
    updatedAt: isFiniteNumber(updatedAt) ? updatedAt : now,
    unread: unread === true,
  };
  return isBlankTab(tab) ? null : tab;
}

/** The usable ones of stored tabs, in their order. */
export function restorePersistedTabs(snapshot: unknown): CopilotPanelTab[] {
  const { tabOrder, tabsById } = fieldsOf(snapshot);
  const restored = new Map<string, CopilotPanelTab>();
  for (const id of Array.isArray(tabOrder) ? tabOrder : []) {
    if (restored.size === MAX_TABS) break;
    const tab = restorePersistedTab(fieldsOf(tabsById)[String(id)]);
    if (tab && !restored.has(tab.tabId)) restored.set(tab.tabId, tab);
  }
  return [...restored.values()];
}

export function toTabsSnapshot(open: OpenTabs): CopilotPanelTabsSnapshot {
  const tabs = tabsInOrder(open).filter((tab) => !isBlankTab(tab));
  const tabOrder = tabs.map(({ tabId }) => tabId);
  const tabsById: Record<string, StoredCopilotTab> = Object.fromEntries(
    tabs.map((tab) => [tab.tabId, withoutWhatEnds(tab)]),
  );
  const isKept = tabOrder.includes(open.activeTabId);
  return {
    version: 1,
    activeTabId: isKept ? open.activeTabId : (tabOrder[0] ?? ""),
    tabOrder,
    tabsById,
  };
}
