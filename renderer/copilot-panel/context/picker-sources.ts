import type { PanelScreenshot } from "../../../src/shared/copilot/panel-messages.ts";
import type { CapturedScreenshot, TabFields } from "../tabs/copilot-panel-tab.ts";

type Selection = Pick<TabFields, "screenshots" | "defaultScreenshots" | "selectedTextContext">;
type Listing = Pick<
  TabFields,
  | "screenshots"
  | "availableScreenshotSources"
  | "activeSourceSuggestionId"
  | "sourceCaptureErrorSourceId"
  | "sourceValidationById"
>;

/** The screenshot that was taken of a listed source. */
export function findScreenshotOf(
  source: PanelScreenshot,
  screenshots: readonly CapturedScreenshot[],
): CapturedScreenshot | undefined {
  return screenshots.find(
    ({ sourceId, hwnd }) => sourceId === source.sourceId || (hwnd && hwnd === source.hwnd),
  );
}

/** What the picker offers: windows that can't be captured are left out, selected ones come first. */
export function listPickerSources(tab: Listing): PanelScreenshot[] {
  const isSelected = (source: PanelScreenshot) => !!findScreenshotOf(source, tab.screenshots);
  const isShown = (source: PanelScreenshot) =>
    source.type === "screen" ||
    source.sourceId === tab.sourceCaptureErrorSourceId ||
    tab.sourceValidationById[source.sourceId] !== "invalid" ||
    isSelected(source);
  const rank = (source: PanelScreenshot) =>
    (isSelected(source) ? 0 : 2) + (source.sourceId === tab.activeSourceSuggestionId ? 0 : 1);
  return tab.availableScreenshotSources
    .filter(isShown)
    .toSorted((one, other) => rank(one) - rank(other));
}

/** Null when nothing is suggested, or it is selected already or can't be captured. */
export function findSuggestedSource(tab: Listing): PanelScreenshot | null {
  const { activeSourceSuggestionId: id, sourceValidationById, screenshots } = tab;
  const source = tab.availableScreenshotSources.find(({ sourceId }) => sourceId === id);
  if (!source || sourceValidationById[id] === "invalid") return null;
  return findScreenshotOf(source, screenshots) ? null : source;
}

const idsOf = (screenshots: readonly CapturedScreenshot[]): string =>
  screenshots
    .map(({ sourceId }) => sourceId)
    .toSorted()
    .join("|");

/** Whether "Reset" would change anything. */
export function isContextChanged({
  screenshots,
  defaultScreenshots,
  selectedTextContext,
}: Selection): boolean {
  return selectedTextContext !== null || idsOf(screenshots) !== idsOf(defaultScreenshots);
}
