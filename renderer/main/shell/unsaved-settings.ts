import { DRAFT_SECTION_OF_PAGE } from "../settings/draft-section-of-page.ts";
import { settingsDraftController } from "../settings/settings-draft-controller.ts";
import type { SettingsDraftSection } from "../settings/settings-ui-store.ts";
import { type MainViewId, mainViewStore } from "../state/main-view-store.ts";

function getUnsavedSection(): SettingsDraftSection | null {
  const section = DRAFT_SECTION_OF_PAGE[mainViewStore.getState().activeSettingsSection];
  return section && settingsDraftController.wouldLoseChanges(section) ? section : null;
}

export function wouldLoseSettings(nextTab: MainViewId): boolean {
  const { activeTab } = mainViewStore.getState();
  return activeTab === "settings" && nextTab !== "settings" && getUnsavedSection() !== null;
}

/** Of the page that is shown; what other pages hold stays. */
export function discardUnsavedSettings(): void {
  const section = getUnsavedSection();
  if (section) settingsDraftController.discard(section);
}
