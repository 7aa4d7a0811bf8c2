import {
  LOCAL_DICTATION_MODEL_CATALOG,
  LOCAL_MEETING_MODEL_CATALOG,
} from "../../../src/shared/models/local-model-catalog.ts";
import type { SettingsSectionId } from "../../../src/shared/settings/app-config.ts";
import { buildLocalModelSaveHint, NO_SAVE_HINT, type SaveHint } from "./local-model-save-hint.ts";
import { isTooLong, PROFILE_FIELDS, TOO_LONG_MESSAGE } from "./profile-limits.ts";
import { settingsDraftController } from "./settings-draft-controller.ts";
import { useSettingsUiStore } from "./settings-ui-store.ts";

/** A hint, and where the user gets what a blocked save lacks. */
export interface PageSaveHint extends SaveHint {
  cardId?: string;
  actionId?: string;
}

export function useSaveHint(page: SettingsSectionId): PageSaveHint {
  const profile = useSettingsUiStore((store) => store.userContextProfile);
  const dictation = useSettingsUiStore((store) => store.transcriptionSettings);
  const dictationModel = useSettingsUiStore((store) => store.transcriptionLocalModelStatus);
  const meeting = useSettingsUiStore((store) => store.meetingSettings);
  const meetingModel = useSettingsUiStore((store) => store.meetingLocalModelStatus);
  const savedModeOf = (section: "transcription" | "meeting") =>
    settingsDraftController.getSavedDraft(section)?.mode ?? "cloud";
  if (page === "transcription") {
    const model = LOCAL_DICTATION_MODEL_CATALOG.find(({ id }) => id === dictation.localModel);
    const hint = buildLocalModelSaveHint({
      mode: dictation.mode,
      savedMode: savedModeOf("transcription"),
      modelState:
        dictationModel.modelId === dictation.localModel ? dictationModel.state : "missing",
      modelLabel: model?.label ?? "the selected model",
      featureLabel: "Dictation",
    });
    const cardId = "local-dictation-model-card";
    return { ...hint, cardId, actionId: "local-transcription-model-download-btn" };
  }
  if (page === "meeting") {
    const hint = buildLocalModelSaveHint({
      mode: meeting.mode,
      savedMode: savedModeOf("meeting"),
      modelState: meetingModel.state,
      modelLabel: LOCAL_MEETING_MODEL_CATALOG.label,
      featureLabel: "Meetings",
    });
    return { ...hint, actionId: "meeting-download-btn" };
  }
  const tooLong =
    page === "user-context" && PROFILE_FIELDS.find((field) => isTooLong(profile[field]));
  if (!tooLong) return NO_SAVE_HINT;
  return {
    text: TOO_LONG_MESSAGE,
    linkLabel: "",
    blocked: true,
    actionId: `user-context-${tooLong}`,
  };
}
