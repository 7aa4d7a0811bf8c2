import {
  LOCAL_DICTATION_MODEL_CATALOG,
  LOCAL_MEETING_MODEL_CATALOG,
} from "../../../src/shared/models/local-model-catalog.ts";
import type { AppConfig, SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { ENGLISH_ONLY_MESSAGE } from "../../../src/shared/settings/local-model-ids.ts";
import { useRuntimeStateField } from "../state/runtime-state.ts";
import {
  buildLocalModelSaveHint,
  NO_SAVE_HINT,
  type SaveHint,
} from "./local-models/local-model-save-hint.ts";
import { isTooLong, TOO_LONG_MESSAGE } from "./long-text-limit.ts";
import { meetingSection } from "./sections/meeting-section.ts";
import { knowsLanguages, transcriptionSection } from "./sections/transcription-section.ts";
import { type SettingsUiState, useSettingsUiStore } from "./settings-ui-store.ts";

/** A hint, and where the user gets what a blocked save lacks. */
interface PageSaveHint extends SaveHint {
  cardId?: string;
  actionId?: string;
}

type Describe = (shown: SettingsUiState, saved: AppConfig) => PageSaveHint;

const describeDictation: Describe = (shown, saved) => {
  const { mode, localModel } = shown.transcriptionSettings;
  const cardId = "local-dictation-model-card";
  // Before anybody downloads a model that can't be used.
  if (mode === "local" && !knowsLanguages(shown.transcriptionSettings)) {
    const linkLabel = "multilingual dictation model";
    const actionId = "local-transcription-model-select";
    return { text: ENGLISH_ONLY_MESSAGE, linkLabel, blocked: true, cardId, actionId };
  }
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
    cardId,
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

/** Takes the texts by the ids of their fields. */
const describeLongTexts =
  (getTexts: (shown: SettingsUiState) => Record<string, string>): Describe =>
  (shown) => {
    const tooLong = Object.entries(getTexts(shown)).find(([, text]) => isTooLong(text));
    if (!tooLong) return NO_SAVE_HINT;
    return { text: TOO_LONG_MESSAGE, linkLabel: "", blocked: true, actionId: tooLong[0] };
  };

const DESCRIPTIONS: Partial<Record<SettingsSectionId, Describe>> = {
  transcription: describeDictation,
  meeting: describeMeetings,
  "user-context": describeLongTexts(({ userContextProfile }) => ({
    "user-context-background": userContextProfile.background,
    "user-context-writingStyle": userContextProfile.writingStyle,
  })),
  "text-cleanup": describeLongTexts(({ cleanupSettings }) => ({
    "cleanup-other-instructions": cleanupSettings.otherInstructions,
  })),
};

export function useSaveHint(page: SettingsSectionId): PageSaveHint {
  const shown = useSettingsUiStore();
  const saved = useRuntimeStateField("config");
  return (saved && DESCRIPTIONS[page]?.(shown, saved)) ?? NO_SAVE_HINT;
}
