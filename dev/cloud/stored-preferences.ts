import type { SharedPreferences } from "../../src/shared/settings/app-config.ts";
import {
  cloneDefaultCleanupRules,
  MAX_REPLACE_RULES,
  MAX_VOCABULARY_HINT_CHARS,
  MAX_VOCABULARY_HINTS,
} from "../../src/shared/settings/cleanup-rules.ts";
import { DEFAULT_CONFIG } from "../../src/shared/settings/config-defaults.ts";
import {
  REPLACE_RULE_FLAGS_MAX,
  REPLACE_RULE_TEXT_MAX,
  USER_CONTEXT_FIELD_MAX,
} from "../../src/shared/settings/config-normalize.ts";
import { deepFreeze } from "../../src/shared/settings/deep-freeze.ts";
import {
  normalizeWhisperLanguageHints,
  TRANSLATION_LANGUAGE_CODES,
  type TranslationLanguageCode,
  WHISPER_LANGUAGE_CODES,
  WHISPER_LANGUAGE_CODES_WITH_AUTO,
} from "../../src/shared/settings/languages.ts";
import { getSharedPreferencesFromConfig } from "../../src/shared/settings/shared-preferences.ts";
import { fieldsOf, isRecord } from "../../src/shared/value-kinds.ts";

/**
 * The account's preferences as the service stores them. Values out of bounds are refused there, not
 * cut; this computer neither shows nor changes the translation languages.
 */
type CloudSharedPreferences = Omit<SharedPreferences, "modes"> & {
  modes: SharedPreferences["modes"] & {
    translation: { targetLanguages: TranslationLanguageCode[] };
  };
};

export type StoredPreferences = {
  version: number;
  updatedAt: string;
  preferences: CloudSharedPreferences;
};

export type PreferencesWrite = {
  expectedVersion: number | null;
  preferences: CloudSharedPreferences;
};

const MAX_TARGET_LANGUAGES = 3;

const localDefaults = getSharedPreferencesFromConfig(DEFAULT_CONFIG);
export const DEFAULT_CLOUD_SHARED_PREFERENCES = deepFreeze<CloudSharedPreferences>({
  ...localDefaults,
  modes: { ...localDefaults.modes, translation: { targetLanguages: [] } },
});

type Rule<T> = (value: unknown, name: string) => T;
type Checked<Rules> = { [Key in keyof Rules]: Rules[Key] extends Rule<infer T> ? T : never };

function refuse(name: string, expected: string): never {
  throw new Error(`${name} must be ${expected}.`);
}

function text(min: number, max: number, { trim = true } = {}): Rule<string> {
  return (value, name) => {
    const given = typeof value === "string" ? (trim ? value.trim() : value) : null;
    if (given !== null && given.length >= min && given.length <= max) return given;
    return refuse(name, `a text of ${min} to ${max} characters`);
  };
}

const flag: Rule<boolean> = (value, name) =>
  typeof value === "boolean" ? value : refuse(name, "true or false");

function oneOf<T extends string>(choices: readonly T[]): Rule<T> {
  return (value, name) =>
    choices.find((choice) => choice === value) ?? refuse(name, `one of ${choices.join(", ")}`);
}

function listOf<T>(rule: Rule<T>, maxItems: number): Rule<T[]> {
  return (value, name) =>
    Array.isArray(value) && value.length <= maxItems
      ? value.map((item, index) => rule(item, `${name}[${index}]`))
      : refuse(name, `a list of at most ${maxItems} items`);
}

function closedRecord<Rules extends Record<string, Rule<unknown>>>(
  rules: Rules,
): Rule<Checked<Rules>> {
  return (value, name) => {
    if (!isRecord(value)) return refuse(name, "a record");
    const strange = Object.keys(value).some((key) => !Object.hasOwn(rules, key));
    if (strange) return refuse(name, `a record of only ${Object.keys(rules).join(", ")}`);
    const entries = Object.entries(rules).map(([key, rule]) => [
      key,
      rule(value[key], `${name}.${key}`),
    ]);
    return Object.fromEntries(entries) as Checked<Rules>;
  };
}

const replaceRule: Rule<SharedPreferences["cleanupRules"]["replace"][number]> = (value, name) => {
  const { pattern, replace, flags = "g", preserveCase = false } = fieldsOf(value);
  return {
    pattern: text(1, REPLACE_RULE_TEXT_MAX)(pattern, `${name}.pattern`),
    replace: text(0, REPLACE_RULE_TEXT_MAX, { trim: false })(replace, `${name}.replace`),
    flags: text(1, REPLACE_RULE_FLAGS_MAX)(flags, `${name}.flags`),
    ...(flag(preserveCase, `${name}.preserveCase`) ? { preserveCase: true } : {}),
  };
};

const longText = text(0, USER_CONTEXT_FIELD_MAX, { trim: false });
const targetLanguages = listOf(oneOf(TRANSLATION_LANGUAGE_CODES), MAX_TARGET_LANGUAGES);

const preferencesRecord = closedRecord({
  userContext: closedRecord({ background: longText, writingStyle: longText }),
  cleanupRules: closedRecord({
    replace: listOf(replaceRule, MAX_REPLACE_RULES),
    fillerWords: listOf(text(1, 80), 200),
    fillerSoundPatterns: listOf(text(1, 120), 100),
    vocabularyHints: listOf(text(1, MAX_VOCABULARY_HINT_CHARS), MAX_VOCABULARY_HINTS),
    otherInstructions: longText,
  }),
  output: closedRecord({ paste: flag, clipboard: flag }),
  routing: closedRecord({
    transcription: closedRecord({ mode: oneOf(["cloud", "local"] as const) }),
  }),
  modes: closedRecord({
    transcription: closedRecord({
      transcription: closedRecord({
        language: oneOf(WHISPER_LANGUAGE_CODES_WITH_AUTO),
        languageHints: listOf(oneOf(WHISPER_LANGUAGE_CODES), WHISPER_LANGUAGE_CODES.length),
      }),
    }),
    translation: (value = { targetLanguages: [] }, name) =>
      closedRecord({ targetLanguages })(value, name),
  }),
});

/** Throws with the first field that the service would refuse. */
export function parseCloudSharedPreferences(value: unknown): CloudSharedPreferences {
  const { cleanupRules, modes, ...preferences } = preferencesRecord(value, "preferences");
  const { fillerWords, fillerSoundPatterns } = cloneDefaultCleanupRules();
  const { language, languageHints } = modes.transcription.transcription;
  const { targetLanguages: targets } = modes.translation;
  if (new Set(targets).size < targets.length) {
    throw new Error("Translation target languages must be unique.");
  }
  const hints = language === "auto" ? normalizeWhisperLanguageHints(languageHints) : [];
  return {
    ...preferences,
    cleanupRules: { ...cleanupRules, fillerWords, fillerSoundPatterns },
    modes: {
      transcription: { transcription: { language, languageHints: hints } },
      translation: modes.translation,
    },
  };
}

export function parsePreferencesWrite(value: unknown): PreferencesWrite {
  const version: Rule<number | null> = (given, name) =>
    given === null || (Number.isInteger(given) && Number(given) >= 0)
      ? (given as number | null)
      : refuse(name, "a whole number of at least 0, or null");
  return closedRecord({ expectedVersion: version, preferences: parseCloudSharedPreferences })(
    value,
    "request",
  );
}
