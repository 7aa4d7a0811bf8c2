import { resolveTranscriptionLanguageSelection } from "../../shared/settings/languages.ts";
import {
  ENGLISH_ONLY_MESSAGE,
  LOCAL_DICTATION_MODEL_IDS,
  type LocalDictationModelId,
} from "../../shared/settings/local-model-ids.ts";
import { getModelDirectory } from "./dictation-models.ts";
import { getMeetingModelPaths } from "./meeting-model.ts";

/** What the speech helper is told to load, in the order in which it reads it. */
export type RealtimeModelConfig =
  | { modelDir: string; modelKind: "nemotron"; targetLanguage: string }
  | {
      modelDir: string;
      modelKind: "multitalker-sortformer";
      sortformerPath?: string;
      maxSpeakers: number;
      identifySpeakers: boolean;
      targetLanguage: "";
    };

const MAX_SPEAKERS = 4;

export function getDictationModelConfig(
  model: LocalDictationModelId,
  language: string,
  languageHints: readonly string[],
): RealtimeModelConfig {
  const selection = resolveTranscriptionLanguageSelection(language, languageHints);
  const isEnglishOnly = model === LOCAL_DICTATION_MODEL_IDS.english;
  if (isEnglishOnly && selection.language !== "en") {
    throw new Error(ENGLISH_ONLY_MESSAGE);
  }
  return {
    modelDir: getModelDirectory(model),
    modelKind: "nemotron",
    targetLanguage: isEnglishOnly ? "" : selection.nemotronLanguage,
  };
}

export function getMeetingModelConfig(identifySpeakers: boolean): RealtimeModelConfig {
  const { multitalkerDir, sortformerPath } = getMeetingModelPaths();
  return {
    modelDir: multitalkerDir,
    modelKind: "multitalker-sortformer",
    ...(identifySpeakers ? { sortformerPath } : {}),
    maxSpeakers: MAX_SPEAKERS,
    identifySpeakers,
    targetLanguage: "",
  };
}

/** The English model is loaded without a language, and yet wants one for each session. */
export const sessionLanguageOf = ({ modelKind, targetLanguage }: RealtimeModelConfig): string =>
  targetLanguage || (modelKind === "nemotron" ? "en-US" : "");

/** Equal for all that one loaded model can serve; another language is no reason to load again. */
export function loadKeyOf(config: RealtimeModelConfig): string {
  const { modelKind, modelDir } = config;
  if (modelKind === "nemotron") return [modelKind, modelDir].join(":");
  return [modelKind, modelDir, config.identifySpeakers].join(":");
}
