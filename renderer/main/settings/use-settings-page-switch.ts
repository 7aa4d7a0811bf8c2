import { useEffect, useState } from "react";
import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { mainViewStore } from "../state/main-view-store.ts";
import { DRAFT_SECTION_OF_PAGE } from "./draft-section-of-page.ts";
import { settingsDraftController } from "./settings-draft-controller.ts";
import { SECTION_FIELDS, useSettingsUiStore } from "./settings-ui-store.ts";

/** Leads from page to page, and asks first when the shown one has unsaved changes. */
export function useSettingsPageSwitch(isActive: boolean) {
  const page = mainViewStore((view) => view.activeSettingsSection);
  const request = mainViewStore((view) => view.settingsNavigationRequest);
  const [pendingPage, setPendingPage] = useState<SettingsSectionId | null>(null);
  const section = DRAFT_SECTION_OF_PAGE[page];
  const isDirty = useSettingsUiStore((store) =>
    Boolean(section && store[SECTION_FIELDS[section][2]]),
  );
  const show = mainViewStore.getState().setActiveSettingsSection;

  const select = (target: SettingsSectionId): boolean => {
    const isAsked = isActive && section && settingsDraftController.wouldLoseChanges(section);
    if (isAsked && target !== page) {
      setPendingPage(target);
      return false;
    }
    show(target);
    return true;
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: each request is followed once
  useEffect(() => {
    if (!isActive || !request) return;
    mainViewStore.getState().clearSettingsNavigationRequest(request.requestId);
    if (request.section) select(request.section);
  }, [isActive, request]);

  return {
    page,
    section,
    isDirty: isActive && isDirty,
    pendingPage,
    /** False when the user is asked first. */
    select,
    stay: () => setPendingPage(null),
    leave() {
      if (section) settingsDraftController.discard(section);
      if (pendingPage) show(pendingPage);
      setPendingPage(null);
    },
  };
}
