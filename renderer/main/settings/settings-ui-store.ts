import { create } from "zustand";
import { DEFAULT_CONFIG } from "../../../src/shared/settings/config-defaults.ts";
import { SETTINGS_SECTIONS } from "./settings-sections.ts";

/** What a page says below its controls; an empty message shows nothing. */
export interface SettingsStatus {
  message: string;
  isError: boolean;
  /** The shortcut that could not be recorded; its message stands beside it. */
  shortcut?: HotkeyRecordingTarget;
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
  profileSettings: SETTINGS_SECTIONS.profile.project(DEFAULT_CONFIG),
  profileStatus: NO_STATUS,
  profileDirty: false,
  cleanupSettings: SETTINGS_SECTIONS.cleanup.project(DEFAULT_CONFIG),
  cleanupStatus: NO_STATUS,
  cleanupDirty: false,
  /** Part of no draft: opening the panel is no change to save. */
  cleanupRulesExpanded: false,
  outputSettings: SETTINGS_SECTIONS.output.project(DEFAULT_CONFIG),
  outputStatus: NO_STATUS,
  outputDirty: false,
  transcriptionSettings: SETTINGS_SECTIONS.transcription.project(DEFAULT_CONFIG),
  transcriptionSettingsStatus: NO_STATUS,
  transcriptionDirty: false,
  transcriptionLocalModelStatus: { text: "Checking...", state: "missing" } as LocalModelUiStatus,
  transcriptionDownloadState: NO_DOWNLOAD,
  offlineCleanupModelStatus: { text: "Not downloaded", state: "missing" } as LocalModelUiStatus,
  offlineCleanupDownloadState: NO_DOWNLOAD,
  copilotSettings: SETTINGS_SECTIONS.copilot.project(DEFAULT_CONFIG),
  copilotSettingsStatus: NO_STATUS,
  copilotDirty: false,
  meetingSettings: SETTINGS_SECTIONS.meeting.project(DEFAULT_CONFIG),
  meetingSettingsStatus: NO_STATUS,
  meetingDirty: false,
  meetingLocalModelStatus: { text: "Checking...", state: "missing" } as LocalModelUiStatus,
  meetingDownloadState: NO_DOWNLOAD,
  hotkeysSettings: SETTINGS_SECTIONS.hotkeys.project(DEFAULT_CONFIG),
  hotkeysStatus: NO_STATUS,
  hotkeysDirty: false,
  hotkeyRecordingTarget: null as HotkeyRecordingTarget,
  privacySettings: SETTINGS_SECTIONS.privacy.project(DEFAULT_CONFIG),
  privacyStatus: NO_STATUS,
  privacyDirty: false,
  appSettings: SETTINGS_SECTIONS.app.project(DEFAULT_CONFIG),
  appSettingsStatus: NO_STATUS,
  appSettingsDirty: false,
};

export type SettingsUiState = typeof INITIAL;

/** What the settings pages show. Drafts are changed through `settingsDraftController` alone. */
export const useSettingsUiStore = create<SettingsUiState>(() => INITIAL);

/** Where the store keeps a section's draft, its status line and whether it is to be saved. */
export const SECTION_FIELDS = {
  profile: ["profileSettings", "profileStatus", "profileDirty"],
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
