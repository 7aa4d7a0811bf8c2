import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { hydrateTabs, serializeTabs, useCopilotPanelStore } from "./copilot-panel-store.ts";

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

function saveTabsSoon(): void {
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
  const unsubscribe = useCopilotPanelStore.subscribe(saveTabsSoon);
  addEventListener("beforeunload", saveTabsNow);
  return () => {
    if (isStopped) return;
    isStopped = true;
    unsubscribe();
    removeEventListener("beforeunload", saveTabsNow);
    saveTabsNow();
  };
}
