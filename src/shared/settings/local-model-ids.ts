export const LOCAL_DICTATION_MODEL_IDS = Object.freeze({
  english: "tovrin-asr-english",
  multilingual: "tovrin-asr-multilingual",
  multilingualLite: "tovrin-asr-multilingual-lite",
});

/** What neither the settings nor the model itself lets pass. */
export const ENGLISH_ONLY_MESSAGE =
  "Tovrin ASR English supports fixed English only. Choose a multilingual dictation model for automatic or other languages.";

export type LocalDictationModelId =
  (typeof LOCAL_DICTATION_MODEL_IDS)[keyof typeof LOCAL_DICTATION_MODEL_IDS];

export const DEFAULT_LOCAL_TRANSCRIPTION_MODEL = LOCAL_DICTATION_MODEL_IDS.english;
export const LOCAL_CLEANUP_MODEL_ID = "tovrin-cleanup";
export const LOCAL_MEETING_MODEL_ID = "tovrin-local-meetings";

export function sanitizeLocalTranscriptionModel(value: unknown): LocalDictationModelId {
  const id = typeof value === "string" ? value.trim().toLowerCase() : "";
  return (
    Object.values(LOCAL_DICTATION_MODEL_IDS).find((known) => known === id) ??
    DEFAULT_LOCAL_TRANSCRIPTION_MODEL
  );
}

export function sanitizeLocalCleanupModel(value: unknown): typeof LOCAL_CLEANUP_MODEL_ID {
  const isUnset = value === undefined || value === null || value === "";
  const isKnown = typeof value === "string" && value.trim() === LOCAL_CLEANUP_MODEL_ID;
  if (isUnset || isKnown) return LOCAL_CLEANUP_MODEL_ID;
  throw new Error("Unsupported offline cleanup model.");
}
