import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { patch, patchTab, useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import { mergeSelectedTextCapture } from "./selected-text-context.ts";

const { getState } = useCopilotPanelStore;

export function switchSelectedText(): void {
  const { selectedTextContext, suppressedSelectedTextContext } = getState();
  if (selectedTextContext) {
    patch({ selectedTextContext: null, suppressedSelectedTextContext: selectedTextContext });
    return;
  }
  patch({
    selectedTextContext: suppressedSelectedTextContext,
    suppressedSelectedTextContext: null,
    windowInfo: suppressedSelectedTextContext?.windowInfo ?? null,
  });
}

/** Copies what is selected in a window that can't be read otherwise. */
export async function captureSelectionOf(targetHwnd: string): Promise<void> {
  const tabId = getState().activeTabId;
  try {
    const options = { allowClipboardFallback: true, targetHwnd };
    const capture = await bridge().captureSelectedText(options);
    const tab = getState().tabsById[tabId];
    if (tab) patchTab(tabId, mergeSelectedTextCapture(tab, capture));
  } catch {
    // The picker stands open: another press tries again.
  }
}
