type LanguageRow = {
  code: string;
  label: string;
  /** The locale that the local streaming model expects. */
  nemotronLanguage: string;
  /** The cloud provider's code, where it differs from ours. */
  providerLanguage?: string;
  /** The provider languages that this entry stands for when it is a hint. */
  expandsTo?: readonly string[];
};

const LANGUAGE_TABLE = [
  { code: "en", label: "English", nemotronLanguage: "en-US" },
  {
    code: "hinglish",
    label: "Hinglish",
    nemotronLanguage: "auto",
    providerLanguage: "hi",
    expandsTo: ["en", "hi"],
  },
  { code: "es", label: "Spanish", nemotronLanguage: "es-ES" },
  { code: "fr", label: "French", nemotronLanguage: "fr-FR" },
  { code: "de", label: "German", nemotronLanguage: "de-DE" },
  { code: "it", label: "Italian", nemotronLanguage: "it-IT" },
  { code: "pt", label: "Portuguese", nemotronLanguage: "pt-BR" },
  { code: "nl", label: "Dutch", nemotronLanguage: "nl-NL" },
  { code: "ru", label: "Russian", nemotronLanguage: "ru-RU" },
  { code: "ja", label: "Japanese", nemotronLanguage: "ja-JP" },
  { code: "ko", label: "Korean", nemotronLanguage: "ko-KR" },
  { code: "zh", label: "Chinese", nemotronLanguage: "zh-CN" },
  { code: "hi", label: "Hindi", nemotronLanguage: "hi-IN" },
  { code: "ar", label: "Arabic", nemotronLanguage: "ar-AR" },
  { code: "tr", label: "Turkish", nemotronLanguage: "tr-TR" },
  { code: "id", label: "Indonesian", nemotronLanguage: "id-ID" },
  { code: "vi", label: "Vietnamese", nemotronLanguage: "vi-VN" },
  { code: "th", label: "Thai", nemotronLanguage: "th-TH" },
  { code: "pl", label: "Polish", nemotronLanguage: "pl-PL" },
] as const satisfies readonly LanguageRow[];

export type WhisperLanguageCode = (typeof LANGUAGE_TABLE)[number]["code"];
export type WhisperLanguageCodeWithAuto = WhisperLanguageCode | "auto";
export type TranslationLanguageCode = Exclude<WhisperLanguageCode, "hinglish">;
type TranscriptionLanguageOption = LanguageRow & { code: WhisperLanguageCode };

type TranscriptionLanguageSelection = {
  language: WhisperLanguageCodeWithAuto;
  languageHints: WhisperLanguageCode[];
  expectedLanguages: string[];
  usesAutomaticDetection: boolean;
  providerLanguage: string;
  nemotronLanguage: string;
};

export const WHISPER_LANGUAGE_OPTIONS: readonly TranscriptionLanguageOption[] = LANGUAGE_TABLE;

export const WHISPER_LANGUAGE_CODES: readonly WhisperLanguageCode[] = LANGUAGE_TABLE.map(
  (row) => row.code,
);

export const WHISPER_LANGUAGE_CODES_WITH_AUTO: readonly WhisperLanguageCodeWithAuto[] = [
  "auto",
  ...WHISPER_LANGUAGE_CODES,
];

export const TRANSLATION_LANGUAGE_CODES: readonly TranslationLanguageCode[] =
  WHISPER_LANGUAGE_CODES.filter((code) => code !== "hinglish");

function findOption(value: unknown): TranscriptionLanguageOption | undefined {
  if (typeof value !== "string") return undefined;
  const code = value.trim().toLowerCase();
  return WHISPER_LANGUAGE_OPTIONS.find((row) => row.code === code);
}

export function sanitizeWhisperLanguage(value: unknown): WhisperLanguageCodeWithAuto {
  if (typeof value === "string" && value.trim().toLowerCase() === "auto") return "auto";
  return findOption(value)?.code ?? "en";
}

function resolveWhisperProviderLanguage(value: unknown): string {
  const option = findOption(value);
  return option ? (option.providerLanguage ?? option.code) : "";
}

export function normalizeWhisperLanguageHints(value: unknown): WhisperLanguageCode[] {
  if (!Array.isArray(value)) return [];
  const codes = value.map((item) => findOption(item)?.code).filter((code) => code !== undefined);
  return [...new Set(codes)];
}

function expandWhisperLanguageHints(value: unknown): string[] {
  const expanded = normalizeWhisperLanguageHints(value).flatMap(
    (code) => findOption(code)?.expandsTo ?? [resolveWhisperProviderLanguage(code)],
  );
  return [...new Set(expanded)];
}

export function resolveTranscriptionLanguageSelection(
  value: unknown,
  hints: unknown = [],
): TranscriptionLanguageSelection {
  const language = sanitizeWhisperLanguage(value);
  const languageHints = normalizeWhisperLanguageHints(hints);
  if (language === "auto" || language === "hinglish") {
    return {
      language,
      languageHints,
      expectedLanguages: expandWhisperLanguageHints(
        language === "auto" ? languageHints : [language],
      ),
      usesAutomaticDetection: true,
      providerLanguage: "",
      nemotronLanguage: "auto",
    };
  }
  const providerLanguage = resolveWhisperProviderLanguage(language);
  return {
    language,
    languageHints,
    expectedLanguages: [providerLanguage],
    usesAutomaticDetection: false,
    providerLanguage,
    nemotronLanguage: findOption(language)?.nemotronLanguage ?? "auto",
  };
}
