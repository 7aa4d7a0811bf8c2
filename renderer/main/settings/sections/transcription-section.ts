import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type { AppConfig, ProcessingRoute } from "../../../../src/shared/settings/app-config.ts";
import {
  normalizeWhisperLanguageHints,
  sanitizeWhisperLanguage,
} from "../../../../src/shared/settings/languages.ts";
import {
  ENGLISH_ONLY_MESSAGE,
  LOCAL_DICTATION_MODEL_IDS,
} from "../../../../src/shared/settings/local-model-ids.ts";
import { getRuntimeAuthState } from "../../state/runtime-state.ts";
import type { SettingsSection } from "../settings-section.ts";

/** Whoever may not use the cloud dictates on this computer. */
function allowedMode(mode: ProcessingRoute): ProcessingRoute {
  return getRuntimeAuthState().entitlements.cloudAccess ? mode : "local";
}

function project({
  routing,
  modes,
  localTranscription,
  localCleanup,
  app: { overlay },
}: AppConfig) {
  const { improveWriting, transcription } = modes.transcription;
  return {
    mode: allowedMode(routing.transcription.mode),
    transcriptionLanguage: transcription.language as string,
    transcriptionLanguageHints: transcription.languageHints as string[],
    localModel: localTranscription.model,
    offlineCleanupModel: localCleanup.model,
    improveWritingStartMode: improveWriting.startMode,
    liveTranscriptPreviewMode: overlay.liveTranscriptPreviewMode,
    liveTranscriptPreviewWidth: overlay.liveTranscriptPreviewWidth,
  };
}

export type TranscriptionSettingsDraft = ReturnType<typeof project>;

/** Whether the chosen model, once it is here, can write down the chosen languages. */
export function knowsLanguages(draft: TranscriptionSettingsDraft): boolean {
  const isEnglish =
    draft.transcriptionLanguage === "en" && !draft.transcriptionLanguageHints.length;
  return isEnglish || draft.localModel !== LOCAL_DICTATION_MODEL_IDS.english;
}

async function checkLocalSetup(draft: TranscriptionSettingsDraft): Promise<void> {
  if (!knowsLanguages(draft)) throw new Error(ENGLISH_ONLY_MESSAGE);
  const status = await bridge().getLocalTranscriptionModelStatus(draft.localModel);
  if (!status.downloaded) {
    throw new Error("Selected local dictation model is not downloaded. Download it first.");
  }
}

export const transcriptionSection: SettingsSection<TranscriptionSettingsDraft> = {
  project,
  normalize: (draft) => ({
    ...draft,
    mode: allowedMode(draft.mode),
    transcriptionLanguage: sanitizeWhisperLanguage(draft.transcriptionLanguage),
    transcriptionLanguageHints: normalizeWhisperLanguageHints(draft.transcriptionLanguageHints),
  }),
  async save(draft) {
    if (draft.mode === "local") await checkLocalSetup(draft);
    const { localModel, offlineCleanupModel, ...form } = draft;
    return bridge().saveAudioTranscriptionSettings({
      ...form,
      localTranscription: { model: localModel },
      localCleanup: { model: offlineCleanupModel },
    });
  },
};
