import type { PanelContextUpdate } from "../../../src/shared/copilot/panel-messages.ts";
import { normalizePanelSessionId } from "../../../src/shared/copilot/panel-vocabulary.ts";
import type { TabFields } from "../tabs/copilot-panel-tab.ts";
import { normalizePanelScreenshots } from "./panel-screenshots.ts";
import { mergeSelectedTextCapture } from "./selected-text-context.ts";

/**
 * What context that was captured after the opening changes in the tab; null when it belongs to
 * another session. What the tab has already is not replaced.
 */
export function applyPanelContextUpdate(
  tab: TabFields,
  update: Partial<PanelContextUpdate>,
): Partial<TabFields> | null {
  const sessionId = normalizePanelSessionId(update.sessionId);
  if (sessionId === 0 || sessionId !== tab.sessionId) return null;
  const screenshots = normalizePanelScreenshots(update.initialScreenshots);
  const text = mergeSelectedTextCapture(tab, update.selectedText);
  const { historySeed } = tab;
  return {
    ...text,
    windowInfo:
      text.windowInfo ??
      tab.selectedTextContext?.windowInfo ??
      tab.windowInfo ??
      update.windowInfo ??
      null,
    screenshots: tab.screenshots.length > 0 ? tab.screenshots : screenshots,
    defaultScreenshots: tab.defaultScreenshots.length > 0 ? tab.defaultScreenshots : screenshots,
    historySeed: historySeed && {
      ...historySeed,
      windowInfo: historySeed.windowInfo ?? update.windowInfo ?? null,
      screenshotDataUrl: historySeed.screenshotDataUrl ?? screenshots[0]?.dataUrl ?? null,
    },
  };
}
