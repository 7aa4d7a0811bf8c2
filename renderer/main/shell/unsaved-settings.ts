import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { settingsDraftController } from "../settings/settings-draft-controller.ts";
import type { SettingsDraftSection } from "../settings/settings-ui-store.ts";
import { type MainViewId, mainViewStore } from "../state/main-view-store.ts";

/** The pages that can hold unsaved changes. */
const DRAFT_SECTIONS: Partial<Record<SettingsSectionId, SettingsDraftSection>> = {
  "user-context": "userContext",
  "text-cleanup": "cleanup",
  output: "output",
  transcription: "transcription",
  copilot: "copilot",
  meeting: "meeting",
  hotkeys: "hotkeys",
  privacy: "privacy",
  app: "app",
};

function getUnsavedSection(): SettingsDraftSection | null {
  const section = DRAFT_SECTIONS[mainViewStore.getState().activeSettingsSection];
  return section && settingsDraftController.getDirtySections().includes(section) ? section : null;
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
