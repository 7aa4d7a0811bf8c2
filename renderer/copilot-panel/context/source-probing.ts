import type { ThumbnailSize } from "../../../src/shared/copilot/desktop-sources.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { patch, patchTab, useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import type { TabFields } from "../tabs/copilot-panel-tab.ts";
import { isImageDataUrl } from "./panel-screenshots.ts";
import { NO_CAPTURE_ERROR, refreshScreenshotSources } from "./screenshot-sources.ts";
import { sameWindowHandle } from "./source-matching.ts";

// Some windows are listed but can't be captured. While the picker is open each is tried with a
// small picture, so that it offers only what works.

const { getState } = useCopilotPanelStore;

const PROBE_SIZE: ThumbnailSize = { width: 160, height: 90 };
const PARALLEL_PROBES = 3;

async function canBeCaptured(sourceId: string): Promise<boolean> {
  try {
    const request = { sourceId, thumbnailSize: PROBE_SIZE };
    const { thumbnailDataUrl } = await bridge().captureDesktopSourceThumbnail(request);
    return isImageDataUrl(thumbnailDataUrl);
  } catch {
    return false;
  }
}

function findCandidates({ availableScreenshotSources, screenshots }: TabFields): string[] {
  return availableScreenshotSources
    .filter(({ type }) => type === "window")
    .filter(({ sourceId, hwnd }) =>
      screenshots.every((shot) => shot.sourceId !== sourceId && !sameWindowHandle(shot.hwnd, hwnd)),
    )
    .map(({ sourceId }) => sourceId);
}

export async function onPickerOpen(): Promise<void> {
  const { activeTabId: tabId, pickerValidationSessionId } = getState();
  const opening = pickerValidationSessionId + 1;
  patch({
    pickerValidationSessionId: opening,
    sourceValidationById: {},
    ...NO_CAPTURE_ERROR,
  });
  await refreshScreenshotSources(tabId);
  const findTab = () => {
    const tab = getState().tabsById[tabId];
    return tab?.pickerValidationSessionId === opening ? tab : undefined;
  };
  const tab = findTab();
  if (!tab) return;
  const candidates = findCandidates(tab);
  patchTab(tabId, {
    sourceValidationById: Object.fromEntries(candidates.map((id) => [id, "probing"])),
  });

  const waiting = candidates.values();
  const probeOnAndOn = async () => {
    for (const sourceId of waiting) {
      const verdict = (await canBeCaptured(sourceId)) ? "valid" : "invalid";
      const current = findTab();
      if (!current) return;
      patchTab(tabId, {
        sourceValidationById: { ...current.sourceValidationById, [sourceId]: verdict },
      });
    }
  };
  await Promise.all(Array.from({ length: PARALLEL_PROBES }, probeOnAndOn));
}

/** Forgets the verdicts, also those still on their way. */
export function onPickerClose(): void {
  patch({
    pickerValidationSessionId: getState().pickerValidationSessionId + 1,
    sourceValidationById: {},
  });
}
