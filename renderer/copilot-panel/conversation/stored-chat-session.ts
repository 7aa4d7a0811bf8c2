import { NEW_QUESTION } from "../../../src/shared/copilot/panel-vocabulary.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { patchTab } from "../tabs/copilot-panel-store.ts";

// Answers find their chat by its session, and a chat of last time has none. It gets one before its
// next question. The new session comes like any other, so its request id tells whose it is.

const waitingTabs = new Map<string, string>();

export async function openSessionForStoredChat(tabId: string): Promise<void> {
  const requestId = crypto.randomUUID();
  waitingTabs.set(requestId, tabId);
  try {
    const sessionId = await bridge().copilotChatOpenPanel({ ...NEW_QUESTION, requestId });
    if (sessionId) patchTab(tabId, { sessionId });
    else waitingTabs.delete(requestId);
  } catch (error) {
    waitingTabs.delete(requestId);
    throw error;
  }
}

/** The stored chat that a new session was opened for, once; empty for any other session. */
export function takeStoredChat(requestId: string): string {
  const tabId = waitingTabs.get(requestId) ?? "";
  waitingTabs.delete(requestId);
  return tabId;
}
