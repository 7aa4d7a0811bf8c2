import type { PanelContextUpdate } from "../../../src/shared/copilot/panel-messages.ts";
import type { TabFields } from "../tabs/copilot-panel-tab.ts";
import { dateScreenshots } from "./screenshot-selection.ts";
import { mergeSelectedTextCapture } from "./selected-text-context.ts";

/**
 * What context that was captured after the opening changes in the tab; null when it belongs to
 * another session. What the tab has already is not replaced.
 */
export function applyPanelContextUpdate(
  tab: TabFields,
  update: PanelContextUpdate,
): Partial<TabFields> | null {
  if (update.sessionId !== tab.sessionId) return null;
  const screenshots = dateScreenshots(update.initialScreenshots);
  const text = mergeSelectedTextCapture(tab, update.selectedText);
  const { historySeed } = tab;
  return {
    ...text,
    windowInfo:
      text.windowInfo ?? tab.selectedTextContext?.windowInfo ?? tab.windowInfo ?? update.windowInfo,
    screenshots: tab.screenshots.length > 0 ? tab.screenshots : screenshots,
    defaultScreenshots: tab.defaultScreenshots.length > 0 ? tab.defaultScreenshots : screenshots,
    historySeed: historySeed && {
      ...historySeed,
      windowInfo: historySeed.windowInfo ?? update.windowInfo,
      screenshotDataUrl: historySeed.screenshotDataUrl ?? screenshots[0]?.dataUrl ?? null,
    },
  };
}
