import { create } from "zustand";
import type { OverlayConfig } from "../../../src/shared/overlay/overlay-config.ts";
import type {
  AppSection,
  HotkeySettings,
  ImproveWritingStartMode,
  OutputSettings,
  ProcessingRoute,
  ThemeMode,
  UserContext,
} from "../../../src/shared/settings/app-config.ts";
import {
  DEFAULT_LOCAL_TRANSCRIPTION_MODEL,
  LOCAL_CLEANUP_MODEL_ID,
  LOCAL_MEETING_MODEL_ID,
} from "../../../src/shared/settings/local-model-ids.ts";

/** What a page says below its controls; an empty message shows nothing. */
export interface SettingsStatus {
  message: string;
  isError: boolean;
}

export interface AppSettingsDraft {
  theme: ThemeMode;
  /** Texts, so that a slider's 0.50 equals a stored 0.5. */
  overlayOpacity: string;
  overlaySizeScale: string;
  overlayExcludeCapture: boolean;
  overlayIdleQuickLineEnabled: boolean;
  overlayIdleQuickLineSnoozedUntilMs: number;
  overlayPositionMode: OverlayConfig["positionMode"];
  playStartSound: boolean;
  playStopSound: boolean;
  muteSystemAudioOnHotkeyRecording: boolean;
  microphonePermissionMode: AppSection["microphone"]["permissionMode"];
  microphoneInputDeviceId: string;
  launchAtLogin: boolean;
  startMinimized: boolean;
  onboardingFullscreenEnabled: boolean;
}

export interface TranscriptionSettingsDraft {
  mode: ProcessingRoute;
  transcriptionLanguage: string;
  transcriptionLanguageHints: string[];
  localModel: string;
  offlineCleanupModel: string;
  improveWritingStartMode: ImproveWritingStartMode;
  liveTranscriptPreviewMode: OverlayConfig["liveTranscriptPreviewMode"];
  liveTranscriptPreviewWidth: OverlayConfig["liveTranscriptPreviewWidth"];
}

export interface MeetingSettingsDraft {
  mode: ProcessingRoute;
  /** Whether the account may choose the cloud. */
  cloudEnabled: boolean;
  localModel: string;
}

export interface CleanupEditorRow {
  /** As the user sees it, without the marks of whole words. */
  pattern: string;
  replace: string;
  /** "gip" ignores case and keeps that of the replaced text. */
  flags: "g" | "gi" | "gip";
  wholeWord: boolean;
}

export interface CleanupEditorDraft {
  vocabularyHintsText: string;
  otherInstructions: string;
  replaceRules: CleanupEditorRow[];
}

export interface LocalModelUiStatus {
  modelId?: string;
  text: string;
  state: "ready" | "update" | "repair" | "downloading" | "missing";
}

export interface LocalModelDownloadState {
  busy: boolean;
  buttonLabel: string;
  progressVisible: boolean;
  progressPct: number;
  progressLabel: string;
}

export type HotkeyRecordingTarget = "baseAssistant" | "dictationLatch" | "copilotLatch" | null;

export const NO_STATUS: SettingsStatus = Object.freeze({ message: "", isError: false });

const NO_DOWNLOAD: LocalModelDownloadState = Object.freeze({
  busy: false,
  buttonLabel: "Download",
  progressVisible: false,
  progressPct: 0,
  progressLabel: "",
});

const INITIAL = {
  userContextProfile: { background: "", writingStyle: "" } as UserContext,
  userContextStatus: NO_STATUS,
  userContextDirty: false,
  cleanupSettings: {
    vocabularyHintsText: "",
    otherInstructions: "",
    replaceRules: [],
  } as CleanupEditorDraft,
  cleanupStatus: NO_STATUS,
  cleanupDirty: false,
  /** Part of no draft: opening the panel is no change to save. */
  cleanupRulesExpanded: false,
  outputSettings: { paste: true, clipboard: true } as OutputSettings,
  outputStatus: NO_STATUS,
  outputDirty: false,
  transcriptionSettings: {
    mode: "cloud",
    transcriptionLanguage: "en",
    transcriptionLanguageHints: [],
    localModel: DEFAULT_LOCAL_TRANSCRIPTION_MODEL,
    offlineCleanupModel: LOCAL_CLEANUP_MODEL_ID,
    improveWritingStartMode: "rewrite",
    liveTranscriptPreviewMode: "compact",
    liveTranscriptPreviewWidth: "standard",
  } as TranscriptionSettingsDraft,
  transcriptionSettingsStatus: NO_STATUS,
  transcriptionDirty: false,
  transcriptionLocalModelStatus: { text: "Checking...", state: "missing" } as LocalModelUiStatus,
  transcriptionDownloadState: NO_DOWNLOAD,
  offlineCleanupModelStatus: { text: "Not downloaded", state: "missing" } as LocalModelUiStatus,
  offlineCleanupDownloadState: NO_DOWNLOAD,
  copilotSettings: {
    includeScreenshot: true,
    openChatByDefaultOnHotkey: false,
  } as AppSection["copilot"],
  copilotSettingsStatus: NO_STATUS,
  copilotDirty: false,
  meetingSettings: {
    mode: "cloud",
    cloudEnabled: false,
    localModel: LOCAL_MEETING_MODEL_ID,
  } as MeetingSettingsDraft,
  meetingSettingsStatus: NO_STATUS,
  meetingDirty: false,
  meetingLocalModelStatus: { text: "Checking...", state: "missing" } as LocalModelUiStatus,
  meetingDownloadState: NO_DOWNLOAD,
  hotkeysSettings: {
    baseAssistantHotkey: "",
    dictationLatchKey: "",
    copilotLatchKey: "",
  } as HotkeySettings,
  hotkeysStatus: NO_STATUS,
  hotkeysDirty: false,
  hotkeyRecordingTarget: null as HotkeyRecordingTarget,
  privacySettings: {
    historyRetentionDays: 90,
    persistAudio: true,
    persistScreenshots: true,
  } as AppSection["privacy"],
  privacyStatus: NO_STATUS,
  privacyDirty: false,
  appSettings: {
    theme: "system",
    overlayOpacity: "1",
    overlaySizeScale: "1.00",
    overlayExcludeCapture: false,
    overlayIdleQuickLineEnabled: true,
    overlayIdleQuickLineSnoozedUntilMs: 0,
    overlayPositionMode: "fixed",
    playStartSound: true,
    playStopSound: true,
    muteSystemAudioOnHotkeyRecording: true,
    microphonePermissionMode: "per_recording",
    microphoneInputDeviceId: "",
    launchAtLogin: false,
    startMinimized: false,
    onboardingFullscreenEnabled: false,
  } as AppSettingsDraft,
  appSettingsStatus: NO_STATUS,
  appSettingsDirty: false,
};

export type SettingsUiState = typeof INITIAL;

/** What the settings pages show. Drafts are changed through `settingsDraftController` alone. */
export const useSettingsUiStore = create<SettingsUiState>(() => INITIAL);

/** Where the store keeps a section's draft, its status line and whether it is to be saved. */
export const SECTION_FIELDS = {
  userContext: ["userContextProfile", "userContextStatus", "userContextDirty"],
  cleanup: ["cleanupSettings", "cleanupStatus", "cleanupDirty"],
  output: ["outputSettings", "outputStatus", "outputDirty"],
  transcription: ["transcriptionSettings", "transcriptionSettingsStatus", "transcriptionDirty"],
  copilot: ["copilotSettings", "copilotSettingsStatus", "copilotDirty"],
  meeting: ["meetingSettings", "meetingSettingsStatus", "meetingDirty"],
  hotkeys: ["hotkeysSettings", "hotkeysStatus", "hotkeysDirty"],
  privacy: ["privacySettings", "privacyStatus", "privacyDirty"],
  app: ["appSettings", "appSettingsStatus", "appSettingsDirty"],
} as const satisfies Record<string, readonly (keyof SettingsUiState)[]>;

export type SettingsDraftSection = keyof typeof SECTION_FIELDS;
export const SETTINGS_DRAFT_SECTIONS = Object.keys(SECTION_FIELDS) as SettingsDraftSection[];
export type SettingsDraft<Section extends SettingsDraftSection> =
  SettingsUiState[(typeof SECTION_FIELDS)[Section][0]];
