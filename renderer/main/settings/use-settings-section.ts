import { settingsDraftController } from "./settings-draft-controller.ts";
import {
  NO_STATUS,
  SECTION_FIELDS,
  type SettingsDraft,
  type SettingsDraftSection,
  type SettingsStatus,
  useSettingsUiStore,
} from "./settings-ui-store.ts";

/** A change by the user: what was said about the last save is over. */
export function changeSettings<Section extends SettingsDraftSection>(
  key: Section,
  changes: Partial<SettingsDraft<Section>>,
): void {
  settingsDraftController.setStatus(key, NO_STATUS);
  settingsDraftController.updateDraft(key, changes);
}

/** What a settings page shows, and the way to change it. */
export function useSettingsSection<Section extends SettingsDraftSection>(key: Section) {
  const [draftField, statusField] = SECTION_FIELDS[key];
  return {
    draft: useSettingsUiStore((store) => store[draftField]) as SettingsDraft<Section>,
    status: useSettingsUiStore((store) => store[statusField]) as SettingsStatus,
    change: (changes: Partial<SettingsDraft<Section>>) => changeSettings(key, changes),
  };
}
