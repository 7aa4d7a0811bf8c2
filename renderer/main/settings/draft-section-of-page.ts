import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import type { SettingsDraftSection } from "./settings-ui-store.ts";

/** The pages that can hold unsaved changes, and the draft that each of them edits. */
export const DRAFT_SECTION_OF_PAGE: Partial<Record<SettingsSectionId, SettingsDraftSection>> = {
  "user-context": "profile",
  "text-cleanup": "cleanup",
  output: "output",
  transcription: "transcription",
  copilot: "copilot",
  meeting: "meeting",
  hotkeys: "hotkeys",
  privacy: "privacy",
  app: "app",
};
