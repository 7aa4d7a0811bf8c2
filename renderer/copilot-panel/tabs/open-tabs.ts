import {
  type CopilotPanelTab,
  createTab,
  hasContent,
  isBlankTab,
  isReusableBlankTab,
  isUnusedTab,
} from "./copilot-panel-tab.ts";

// Each of these answers the whole next state, so that nobody sees a change half done.

export type OpenTabs = {
  activeTabId: string;
  /** First the tabs of the strip, then those of the history menu. */
  tabOrder: string[];
  tabsById: Record<string, CopilotPanelTab>;
};

const INITIAL_TAB_ID = "tab-0";
export const MAX_TABS = 10;
const VISIBLE_TABS = 3;

let createdTabs = 0;
export function createTabId(): string {
  createdTabs += 1;
  return `tab-${Date.now()}-${createdTabs}`;
}

export function onlyBlankTab(createdAt: number): OpenTabs {
  return openTabsOf([createTab(INITIAL_TAB_ID, createdAt)], INITIAL_TAB_ID);
}

/** Tabs beyond the tenth are dropped. */
export function openTabsOf(tabs: readonly CopilotPanelTab[], activeTabId: string): OpenTabs {
  const kept = tabs.slice(0, MAX_TABS);
  return {
    activeTabId,
    tabOrder: kept.map(({ tabId }) => tabId),
    tabsById: Object.fromEntries(kept.map((tab) => [tab.tabId, tab])),
  };
}

type OrderedTabs = { tabOrder: readonly string[]; tabsById: OpenTabs["tabsById"] };

export function tabsInOrder({ tabOrder, tabsById }: OrderedTabs): CopilotPanelTab[] {
  return tabOrder.flatMap((id) => tabsById[id] ?? []);
}

export function splitVisibleTabs<Item>(tabOrder: readonly Item[]) {
  return { visible: tabOrder.slice(0, VISIBLE_TABS), history: tabOrder.slice(VISIBLE_TABS) };
}

export const hasAnyTabContent = (tabs: OrderedTabs): boolean => tabsInOrder(tabs).some(hasContent);

/** Empty when there is none; the open tab is the first choice. */
export function findReusableBlankTab({ activeTabId, tabOrder, tabsById }: OpenTabs): string {
  const candidates = tabsInOrder({ tabOrder: [activeTabId, ...tabOrder], tabsById });
  return candidates.find(isReusableBlankTab)?.tabId ?? "";
}

/** Puts `tab` where the open tab stands in the strip, and that one at the head of the history. */
function replaceActive(
  visible: readonly CopilotPanelTab[],
  history: readonly CopilotPanelTab[],
  tab: CopilotPanelTab,
  activeTabId: string,
): CopilotPanelTab[] {
  const slot = Math.max(
    0,
    visible.findIndex(({ tabId }) => tabId === activeTabId),
  );
  const displaced = visible.slice(slot, slot + 1);
  return [...visible.toSpliced(slot, 1, tab), ...displaced, ...history];
}

/**
 * A tab for a new session, which is then the open one. Tabs that nobody used make room for it, but not
 * one that is being spoken into.
 */
export function withSessionTab(
  open: OpenTabs,
  sessionId: number,
  now: number,
  spokenTabId = "",
): OpenTabs {
  const isFree = (tab: CopilotPanelTab) => tab.tabId !== spokenTabId && isUnusedTab(tab);
  const active = open.tabsById[open.activeTabId];
  const used = tabsInOrder(open).filter((tab) => !isFree(tab));
  const { visible, history } = splitVisibleTabs(used);
  if (active && isFree(active)) {
    const tab = { ...createTab(active.tabId, active.createdAt, { sessionId }), updatedAt: now };
    const slot = Math.min(open.tabOrder.indexOf(active.tabId), VISIBLE_TABS - 1);
    return openTabsOf(used.toSpliced(slot, 0, tab), tab.tabId);
  }
  const tab = createTab(createTabId(), now, { sessionId });
  const tabs =
    visible.length < VISIBLE_TABS
      ? [...visible, tab]
      : replaceActive(visible, history, tab, open.activeTabId);
  return openTabsOf(tabs, tab.tabId);
}

/** The same while somebody is busy in the open tab: that stays open, and the new one stands beside it. */
export function withSessionTabBehind(
  open: OpenTabs,
  sessionId: number,
  now: number,
  spokenTabId = "",
): OpenTabs {
  const { activeTabId } = open;
  const { visible } = splitVisibleTabs(open.tabOrder);
  const neighbour = visible.findLast((id) => id !== activeTabId) ?? "";
  const inPlaceOfIt = { ...open, activeTabId: neighbour };
  return { ...withSessionTab(inPlaceOfIt, sessionId, now, spokenTabId), activeTabId };
}

export function withActiveTab(open: OpenTabs, tabId: string): OpenTabs {
  const target = open.tabsById[tabId];
  if (!target) return open;
  const tab = { ...target, unread: false };
  const tabs = tabsInOrder(open).map((other) => (other.tabId === tabId ? tab : other));
  const { visible, history } = splitVisibleTabs(tabs);
  const isMovedUp =
    history.includes(tab) && visible.some((other) => other.tabId === open.activeTabId);
  if (!isMovedUp) return openTabsOf(tabs, tabId);
  const others = history.filter((other) => other !== tab);
  return openTabsOf(replaceActive(visible, others, tab, open.activeTabId), tabId);
}

export function withoutTab(open: OpenTabs, tabId: string, now: number): OpenTabs {
  const index = open.tabOrder.indexOf(tabId);
  if (index < 0) return open;
  const tabs = tabsInOrder(open).filter((tab) => tab.tabId !== tabId);
  const neighbour = tabs[index] ?? tabs.at(-1);
  if (!neighbour) return onlyBlankTab(now);
  return openTabsOf(tabs, tabId === open.activeTabId ? neighbour.tabId : open.activeTabId);
}

/**
 * Adds the chats of last time. A session that was there before them keeps its place in front, and
 * the untouched first tab makes room.
 */
export function withStoredTabs(
  open: OpenTabs,
  stored: readonly CopilotPanelTab[],
  storedActiveTabId: string,
): OpenTabs {
  const [first] = stored;
  if (!first) return open;
  const current = tabsInOrder(open);
  if (current.every((tab) => tab.tabId === INITIAL_TAB_ID && isBlankTab(tab))) {
    const wasOpen = stored.find(({ tabId }) => tabId === storedActiveTabId) ?? first;
    return openTabsOf(stored, wasOpen.tabId);
  }
  // Every start names its first tab alike, and yet these are two chats.
  const others = stored.map((tab) =>
    open.tabsById[tab.tabId] ? { ...tab, tabId: createTabId() } : tab,
  );
  return openTabsOf([...current, ...others], open.activeTabId);
}
