import {
  LOCAL_DICTATION_MODEL_CATALOG,
  LOCAL_MEETING_MODEL_CATALOG,
} from "../../../src/shared/models/local-model-catalog.ts";
import type { AppConfig, SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { useRuntimeStateField } from "../state/runtime-state.ts";
import {
  buildLocalModelSaveHint,
  NO_SAVE_HINT,
  type SaveHint,
} from "./local-models/local-model-save-hint.ts";
import { isTooLong, PROFILE_FIELDS, TOO_LONG_MESSAGE } from "./profile-limits.ts";
import { meetingSection } from "./sections/meeting-section.ts";
import { transcriptionSection } from "./sections/transcription-section.ts";
import { type SettingsUiState, useSettingsUiStore } from "./settings-ui-store.ts";

/** A hint, and where the user gets what a blocked save lacks. */
interface PageSaveHint extends SaveHint {
  cardId?: string;
  actionId?: string;
}

type Describe = (shown: SettingsUiState, saved: AppConfig) => PageSaveHint;

const describeDictation: Describe = (shown, saved) => {
  const { mode, localModel } = shown.transcriptionSettings;
  const { modelId, state } = shown.transcriptionLocalModelStatus;
  const model = LOCAL_DICTATION_MODEL_CATALOG.find(({ id }) => id === localModel);
  return {
    ...buildLocalModelSaveHint({
      mode,
      savedMode: transcriptionSection.project(saved).mode,
      modelState: modelId === localModel ? state : "missing",
      modelLabel: model?.label ?? "the selected model",
      featureLabel: "Dictation",
    }),
    cardId: "local-dictation-model-card",
    actionId: "local-transcription-model-download-btn",
  };
};

const describeMeetings: Describe = ({ meetingSettings, meetingLocalModelStatus }, saved) => ({
  ...buildLocalModelSaveHint({
    mode: meetingSettings.mode,
    savedMode: meetingSection.project(saved).mode,
    modelState: meetingLocalModelStatus.state,
    modelLabel: LOCAL_MEETING_MODEL_CATALOG.label,
    featureLabel: "Meetings",
  }),
  actionId: "meeting-download-btn",
});

const describeProfile: Describe = ({ userContextProfile }) => {
  const tooLong = PROFILE_FIELDS.find((field) => isTooLong(userContextProfile[field]));
  if (!tooLong) return NO_SAVE_HINT;
  const actionId = `user-context-${tooLong}`;
  return { text: TOO_LONG_MESSAGE, linkLabel: "", blocked: true, actionId };
};

const DESCRIPTIONS: Partial<Record<SettingsSectionId, Describe>> = {
  transcription: describeDictation,
  meeting: describeMeetings,
  "user-context": describeProfile,
};

export function useSaveHint(page: SettingsSectionId): PageSaveHint {
  const shown = useSettingsUiStore();
  const saved = useRuntimeStateField("config");
  return (saved && DESCRIPTIONS[page]?.(shown, saved)) ?? NO_SAVE_HINT;
}
