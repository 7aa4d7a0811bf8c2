import { normalizeOverlayConfig } from "../overlay/overlay-config.ts";
import { readNumber } from "../read-number.ts";
import { fieldsOf, isRecord } from "../value-kinds.ts";
import type {
  AppConfig,
  AppSection,
  HistoryRetentionDays,
  MeetingCaptureMode,
  TranscriptionLanguageSettings,
  UserContext,
} from "./app-config.ts";
import {
  type CleanupReplaceRule,
  type CleanupRules,
  cloneDefaultCleanupRules,
  MAX_REPLACE_RULES,
  MAX_VOCABULARY_HINT_CHARS,
  MAX_VOCABULARY_HINTS,
} from "./cleanup-rules.ts";
import { DEFAULT_APPLICATION_NAME, DEFAULT_CONFIG } from "./config-defaults.ts";
import { normalizeWhisperLanguageHints, sanitizeWhisperLanguage } from "./languages.ts";
import {
  LOCAL_MEETING_MODEL_ID,
  sanitizeLocalCleanupModel,
  sanitizeLocalTranscriptionModel,
} from "./local-model-ids.ts";
import { simplemerge } from "./simplemerge.ts";
import { matchWholeWords, readWholeWords } from "./whole-words.ts";

export const USER_CONTEXT_FIELD_MAX = 2000;
export const REPLACE_RULE_TEXT_MAX = 300;
export const REPLACE_RULE_FLAGS_MAX = 8;

function choice<T extends string>(value: unknown, choices: readonly T[], fallback: T): T {
  return choices.find((known) => known === value) ?? fallback;
}

function trimmedText(value: unknown, maxChars?: number): string {
  return typeof value === "string" ? value.trim().slice(0, maxChars) : "";
}

function wholePixels(value: unknown, fallback: number, min: number, max: number): number {
  const pixels = readNumber(value);
  if (!Number.isFinite(pixels)) return fallback;
  return Math.min(max, Math.max(min, Math.round(pixels)));
}

function sanitizeMeetingCaptureMode(value: unknown): MeetingCaptureMode {
  return choice(value, ["microphone"], "both");
}

function sanitizeMeetingIdentifySpeakers(value: unknown): boolean {
  return value !== false;
}

export function normalizeUserContext(profile: unknown): UserContext {
  const { background, writingStyle } = fieldsOf(profile);
  return {
    background: trimmedText(background, USER_CONTEXT_FIELD_MAX),
    writingStyle: trimmedText(writingStyle, USER_CONTEXT_FIELD_MAX),
  };
}

/** Earlier versions stored `\bcat|dog\b` for whole words, which also hits "category". */
function mendWholeWords(pattern: string): string {
  const source = readWholeWords(pattern);
  const mended = source === null ? pattern : matchWholeWords(source);
  return mended.length > REPLACE_RULE_TEXT_MAX ? pattern : mended;
}

function normalizeReplaceRule(value: unknown): CleanupReplaceRule[] {
  const rule = fieldsOf(value);
  const pattern = trimmedText(rule.pattern, REPLACE_RULE_TEXT_MAX);
  // Nothing between word boundaries is blank too, and would match at both ends of every word.
  if (!pattern.replaceAll("\\b", "").trim()) return [];
  return [
    {
      pattern: mendWholeWords(pattern),
      replace: typeof rule.replace === "string" ? rule.replace.slice(0, REPLACE_RULE_TEXT_MAX) : "",
      flags: trimmedText(rule.flags, REPLACE_RULE_FLAGS_MAX) || "g",
      ...(rule.preserveCase === true ? { preserveCase: true } : {}),
    },
  ];
}

export function normalizeCleanupRules(rules: unknown): CleanupRules {
  const { replace, vocabularyHints, otherInstructions } = fieldsOf(rules);
  const { fillerWords, fillerSoundPatterns } = cloneDefaultCleanupRules();
  return {
    replace: (Array.isArray(replace) ? replace : [])
      .flatMap(normalizeReplaceRule)
      .slice(0, MAX_REPLACE_RULES),
    fillerWords,
    fillerSoundPatterns,
    vocabularyHints: (Array.isArray(vocabularyHints) ? vocabularyHints : [])
      .map((hint) => trimmedText(hint, MAX_VOCABULARY_HINT_CHARS))
      .filter((hint) => hint !== "")
      .slice(0, MAX_VOCABULARY_HINTS),
    otherInstructions: trimmedText(otherInstructions, USER_CONTEXT_FIELD_MAX),
  };
}

function normalizeWindow(value: unknown): AppSection["window"] {
  const stored = fieldsOf(value);
  const defaults = DEFAULT_CONFIG.app.window;
  return {
    width: wholePixels(stored.width, defaults.width, 600, 3840),
    height: wholePixels(stored.height, defaults.height, 400, 2160),
    resizable: stored.resizable !== false,
    alwaysOnTop: stored.alwaysOnTop === true,
    onboardingFullscreenEnabled: stored.onboardingFullscreenEnabled === true,
  };
}

function normalizePrivacy(value: unknown): AppSection["privacy"] {
  const stored = fieldsOf(value);
  const days = readNumber(stored.historyRetentionDays);
  const allowed: readonly HistoryRetentionDays[] = [0, 7, 30, 90];
  return {
    historyRetentionDays: allowed.find((known) => known === days) ?? 90,
    persistAudio: stored.persistAudio !== false,
    persistScreenshots: stored.persistScreenshots !== false,
  };
}

function normalizeApp(value: unknown): AppSection {
  const { recordingHotkeyMode: _legacy, ...stored } = fieldsOf(value);
  const audioCues = fieldsOf(stored.audioCues);
  const startup = fieldsOf(stored.startup);
  const microphone = fieldsOf(stored.microphone);
  const copilot = fieldsOf(stored.copilot);
  const defaults = DEFAULT_CONFIG.app;
  return {
    ...stored,
    window: normalizeWindow(stored.window),
    overlay: normalizeOverlayConfig(stored.overlay),
    audioCues: { start: audioCues.start !== false, stop: audioCues.stop !== false },
    appearance: { theme: choice(fieldsOf(stored.appearance).theme, ["light", "dark"], "system") },
    startup: {
      launchAtLogin: startup.launchAtLogin === true,
      startMinimized: startup.startMinimized === true,
    },
    microphone: {
      permissionMode: choice(microphone.permissionMode, ["continuous"], "per_recording"),
      inputDeviceId: trimmedText(microphone.inputDeviceId),
    },
    copilot: {
      includeScreenshot: copilot.includeScreenshot !== false,
      openChatByDefaultOnHotkey: copilot.openChatByDefaultOnHotkey === true,
    },
    privacy: normalizePrivacy(stored.privacy),
    baseAssistantHotkey: trimmedText(stored.baseAssistantHotkey) || defaults.baseAssistantHotkey,
    dictationLatchKey: trimmedText(stored.dictationLatchKey) || defaults.dictationLatchKey,
    copilotLatchKey: trimmedText(stored.copilotLatchKey) || defaults.copilotLatchKey,
    muteSystemAudioOnHotkeyRecording: stored.muteSystemAudioOnHotkeyRecording !== false,
  };
}

function normalizeTranscriptionLanguage(value: unknown): TranscriptionLanguageSettings {
  const stored = fieldsOf(value);
  const language = sanitizeWhisperLanguage(stored.language);
  return {
    language,
    languageHints: language === "auto" ? normalizeWhisperLanguageHints(stored.languageHints) : [],
  };
}

function normalizeModes(value: unknown): AppConfig["modes"] {
  const transcription = fieldsOf(fieldsOf(value).transcription);
  const { startMode, lastSelection } = fieldsOf(transcription.improveWriting);
  return {
    transcription: {
      improveWriting: {
        startMode: choice(startMode, ["raw", "remember"], "rewrite"),
        lastSelection: typeof lastSelection === "boolean" ? lastSelection : null,
      },
      transcription: normalizeTranscriptionLanguage(transcription.transcription),
    },
    dictation: {},
    copilot: {},
    copilotChat: {},
  };
}

/** Throws for a cleanup model that this version does not have; every other bad value is mended. */
export function normalizeConfig(config: unknown): AppConfig {
  const {
    localWhisper: _legacyModel,
    localWhisperPromptContext: _legacyPrompt,
    ...stored
  } = fieldsOf(simplemerge({}, isRecord(config) ? config : DEFAULT_CONFIG));
  const output = fieldsOf(stored.output);
  const routing = fieldsOf(stored.routing);
  const meeting = fieldsOf(stored.meeting);
  return {
    ...stored,
    app: normalizeApp(stored.app),
    output: {
      ...output,
      paste: output.paste !== false,
      clipboard: output.clipboard !== false,
    },
    cleanupRules: normalizeCleanupRules(stored.cleanupRules),
    routing: {
      transcription: {
        mode: choice(fieldsOf(routing.transcription).mode, ["local"], "cloud"),
      },
      meeting: { mode: choice(fieldsOf(routing.meeting).mode, ["local"], "cloud") },
    },
    localTranscription: {
      model: sanitizeLocalTranscriptionModel(fieldsOf(stored.localTranscription).model),
    },
    localCleanup: { model: sanitizeLocalCleanupModel(fieldsOf(stored.localCleanup).model) },
    meeting: {
      localModel: LOCAL_MEETING_MODEL_ID,
      captureMode: sanitizeMeetingCaptureMode(meeting.captureMode),
      identifySpeakers: sanitizeMeetingIdentifySpeakers(meeting.identifySpeakers),
    },
    modes: normalizeModes(stored.modes),
    userContext: normalizeUserContext(stored.userContext),
  };
}

/** The stored name may be of any type, and the shell throws when it is given a non-text. */
export function getApplicationName(config: AppConfig): string {
  return trimmedText(config.app.name) || DEFAULT_APPLICATION_NAME;
}
