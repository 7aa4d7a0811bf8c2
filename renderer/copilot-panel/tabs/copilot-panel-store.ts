import { create } from "zustand";
import type { CopilotPanelTabsSnapshot } from "../../../src/shared/copilot/stored-tabs.ts";
import { fieldsOf } from "../../../src/shared/value-kinds.ts";
import {
  type CopilotPanelTab,
  changeTab,
  EMPTY_TAB_FIELDS,
  TAB_FIELD_NAMES,
  type TabFields,
} from "./copilot-panel-tab.ts";
import {
  type OpenTabs,
  onlyBlankTab,
  openTabsOf,
  tabsInOrder,
  withActiveTab,
  withoutTab,
  withSessionTab,
  withSessionTabBehind,
  withStoredTabs,
} from "./open-tabs.ts";
import { restorePersistedTabs, toTabsSnapshot } from "./stored-tab.ts";

/** All conversations, and at the top level the fields of the open one. */
type CopilotPanelStore = TabFields &
  OpenTabs & {
    /** The stored chats were read, or can't be. Saving before that would delete them. */
    tabsHydrated: boolean;
    /** Until its first session the panel is hidden, though its page counts as visible. */
    hadSession: boolean;
  };

function withOpenTabFields(open: OpenTabs): TabFields & OpenTabs {
  const tab = open.tabsById[open.activeTabId] ?? EMPTY_TAB_FIELDS;
  const fields = Object.fromEntries(TAB_FIELD_NAMES.map((name) => [name, tab[name]]));
  return { ...open, ...(fields as TabFields) };
}

export const useCopilotPanelStore = create<CopilotPanelStore>(() => ({
  ...withOpenTabFields(onlyBlankTab(0)),
  tabsHydrated: false,
  hadSession: false,
}));

const { getState, setState } = useCopilotPanelStore;

function putTab(tab: CopilotPanelTab): void {
  const { activeTabId, tabOrder, tabsById } = getState();
  if (tabsById[tab.tabId] === tab) return;
  setState(
    withOpenTabFields({ activeTabId, tabOrder, tabsById: { ...tabsById, [tab.tabId]: tab } }),
  );
}

/** Changes whichever tab is open now. After a wait that may be another one: use `patchTab`. */
export function patch(changes: Partial<TabFields>): void {
  patchTab(getState().activeTabId, changes);
}

export function patchTab(tabId: string, changes: Partial<TabFields>): boolean {
  const tab = getState().tabsById[tabId];
  if (tab) putTab(changeTab(tab, changes));
  return tab !== undefined;
}

/** Empty when no tab carries the session. */
export function findSessionTabId(sessionId: number): string {
  if (sessionId === 0) return "";
  return tabsInOrder(getState()).find((tab) => tab.sessionId === sessionId)?.tabId ?? "";
}

export function patchSession(sessionId: number, changes: Partial<TabFields>): boolean {
  const { activeTabId, tabsById } = getState();
  const tab = tabsById[findSessionTabId(sessionId)];
  if (tab) putTab(changeTab(tab, { ...changes, unread: tab.tabId !== activeTabId }));
  return tab !== undefined;
}

/** Answers the id of the new tab, which is then the open one. */
export function createSessionTab(sessionId: number, spokenTabId = ""): string {
  const open = withSessionTab(getState(), sessionId, Date.now(), spokenTabId);
  setState({ ...withOpenTabFields(open), hadSession: true });
  return getState().activeTabId;
}

/** Answers the id of the new tab; the open one stays open. */
export function createSessionTabBehind(sessionId: number, spokenTabId = ""): string {
  const open = withSessionTabBehind(getState(), sessionId, Date.now(), spokenTabId);
  setState(withOpenTabFields(open));
  return findSessionTabId(sessionId);
}

export function switchTab(tabId: string): boolean {
  const isKnown = tabId in getState().tabsById;
  if (isKnown) setState(withOpenTabFields(withActiveTab(getState(), tabId)));
  return isKnown;
}

export function closeTab(tabId: string): boolean {
  const isKnown = tabId in getState().tabsById;
  if (isKnown) setState(withOpenTabFields(withoutTab(getState(), tabId, Date.now())));
  return isKnown;
}

export function clearOtherChats(): void {
  const { activeTabId, tabsById } = getState();
  const tab = tabsById[activeTabId];
  if (tab) setState(withOpenTabFields(openTabsOf([tab], activeTabId)));
}

export function hydrateTabs(snapshot: unknown): void {
  const { activeTabId } = fieldsOf(snapshot);
  const open = withStoredTabs(getState(), restorePersistedTabs(snapshot), String(activeTabId));
  setState({ ...withOpenTabFields(open), tabsHydrated: true });
}

export function serializeTabs(): CopilotPanelTabsSnapshot {
  return toTabsSnapshot(getState());
}
