import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import {
  getCurrentOnboardingStep,
  markOnboardingCompleted,
} from "../onboarding/onboarding-record.ts";
import {
  areAllPersonalizationPagesVisited,
  markPersonalizationPageVisited,
  markPersonalizationPromptCompleted,
  PERSONALIZATION_SETTINGS_PAGES,
} from "../onboarding/personalization-prompt.ts";
import { mainViewStore } from "../state/main-view-store.ts";
import { showUserFacingErrorToast } from "../state/user-facing-error-toast.ts";
import { DRAFT_SECTION_OF_PAGE } from "./draft-section-of-page.ts";
import { settingsDraftController } from "./settings-draft-controller.ts";
import type { SettingsDraftSection } from "./settings-ui-store.ts";
import { findSaveBlock } from "./use-save-hint.ts";

function rememberPersonalization(page: SettingsSectionId): void {
  const personal = PERSONALIZATION_SETTINGS_PAGES.find((id) => id === page);
  if (!personal) return;
  markPersonalizationPageVisited(personal);
  if (!areAllPersonalizationPagesVisited()) return;
  markPersonalizationPromptCompleted();
  if (getCurrentOnboardingStep() === "personalization") markOnboardingCompleted();
}

/** What a failed save is called, in its toast as in the diagnostics. */
export const saveOperationOf = (section: SettingsDraftSection) => `${section} settings save`;

const NOT_SAVED = "Settings weren't saved";

/** The user may be on another page by now, so the cause alone would say nothing. */
function tellUnsaved(error: unknown, page: SettingsSectionId, operation: string): void {
  // The refusal may have brought what is to be mended, such as another computer's words.
  const block = findSaveBlock(page);
  const { activeTab, activeSettingsSection } = mainViewStore.getState();
  const isShown = activeTab === "settings" && activeSettingsSection === page;
  // Its page says so where it can be mended; a toast would only cover that.
  if (block && isShown) return;
  showUserFacingErrorToast(error, operation, "", ({ title, message }) => ({
    title: NOT_SAVED,
    message: block || (title === NOT_SAVED ? message : `${title}. ${message}`),
  }));
}

/**
 * Answers whether it was saved. A failure is told on every page; the draft stays, so that nothing
 * has to be typed again.
 */
export async function saveSettingsPage(page: SettingsSectionId): Promise<boolean> {
  const section = DRAFT_SECTION_OF_PAGE[page];
  if (!section) return false;
  try {
    await settingsDraftController.save(section);
    rememberPersonalization(page);
    return true;
  } catch (error) {
    tellUnsaved(error, page, saveOperationOf(section));
    return false;
  }
}
