import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { hydrateTabs, serializeTabs, useCopilotPanelStore } from "./copilot-panel-store.ts";
import { isSameConversation } from "./copilot-panel-tab.ts";
import type { OpenTabs } from "./open-tabs.ts";

/** Turns a burst of changes, such as an answer that streams in, into one save. */
const SAVE_DELAY_MS = 350;

let timer: ReturnType<typeof setTimeout> | undefined;

export function saveTabsNow(): void {
  clearTimeout(timer);
  // Before the stored chats were read, this would replace them with an empty list.
  if (!useCopilotPanelStore.getState().tabsHydrated) return;
  bridge()
    .copilotPanelTabsSave(serializeTabs())
    .catch(() => {});
}

function hasNews(panel: OpenTabs, before: OpenTabs): boolean {
  if (panel.activeTabId !== before.activeTabId || panel.tabOrder !== before.tabOrder) return true;
  return Object.entries(panel.tabsById).some(([tabId, tab]) => {
    const old = before.tabsById[tabId];
    return !old || (old !== tab && !isSameConversation(old, tab));
  });
}

function saveNewsSoon(panel: OpenTabs, before: OpenTabs): void {
  if (!hasNews(panel, before)) return;
  clearTimeout(timer);
  timer = setTimeout(saveTabsNow, SAVE_DELAY_MS);
}

async function readStoredTabs(): Promise<unknown> {
  try {
    const answer = await bridge().copilotRepositoryCommand({ command: "hydrate" });
    return answer.success ? answer.snapshot : null;
  } catch {
    return null;
  }
}

/** Brings back the chats of last time, and keeps the file in step until it is stopped. */
export function startTabPersistence(): () => void {
  let isStopped = false;
  void readStoredTabs().then((snapshot) => {
    if (!isStopped) hydrateTabs(snapshot);
  });
  const unsubscribe = useCopilotPanelStore.subscribe(saveNewsSoon);
  addEventListener("beforeunload", saveTabsNow);
  return () => {
    if (isStopped) return;
    isStopped = true;
    unsubscribe();
    removeEventListener("beforeunload", saveTabsNow);
    saveTabsNow();
  };
}
