import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { patch, patchTab, useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import type { TabFields } from "../tabs/copilot-panel-tab.ts";
import { NO_CAPTURE_ERROR, refreshScreenshotSources } from "./screenshot-sources.ts";

const { getState } = useCopilotPanelStore;

/** One request for all: the system photographs every window each time, whichever is asked for. */
async function findVerdicts(): Promise<TabFields["sourceValidationById"]> {
  const options = { includeThumbnails: true, thumbnailSize: { width: 160, height: 90 } };
  const windows = await bridge().getDesktopSources(["window"], options);
  return Object.fromEntries(
    windows.map(({ id, thumbnailDataUrl }) => [id, thumbnailDataUrl ? "valid" : "invalid"]),
  );
}

/** Some windows are listed but can't be captured: the open picker offers only what works. */
export async function onPickerOpen(): Promise<void> {
  const { activeTabId: tabId, pickerValidationSessionId } = getState();
  const opening = pickerValidationSessionId + 1;
  patch({
    pickerValidationSessionId: opening,
    sourceValidationById: {},
    ...NO_CAPTURE_ERROR,
  });
  await refreshScreenshotSources(tabId);
  const isOpen = () => getState().tabsById[tabId]?.pickerValidationSessionId === opening;
  if (!isOpen()) return;
  const sourceValidationById = await findVerdicts().catch(() => ({}));
  if (isOpen()) patchTab(tabId, { sourceValidationById });
}

/** Forgets the verdicts, also those still on their way. */
export function onPickerClose(): void {
  patch({
    pickerValidationSessionId: getState().pickerValidationSessionId + 1,
    sourceValidationById: {},
  });
}
