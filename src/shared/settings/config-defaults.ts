import { BASE_OVERLAY_GEOMETRY } from "../overlay/overlay-geometry.ts";
import type { AppConfig } from "./app-config.ts";
import { cloneDefaultCleanupRules } from "./cleanup-rules.ts";
import { deepFreeze } from "./deep-freeze.ts";
import {
  DEFAULT_BASE_ASSISTANT_HOTKEY,
  DEFAULT_COPILOT_LATCH_KEY,
  DEFAULT_DICTATION_LATCH_KEY,
} from "./hotkey-grammar.ts";
import {
  DEFAULT_LOCAL_TRANSCRIPTION_MODEL,
  LOCAL_CLEANUP_MODEL_ID,
  LOCAL_MEETING_MODEL_ID,
} from "./local-model-ids.ts";

export const DEFAULT_APPLICATION_NAME = "Tovrin";

/** Frozen: take a copy with `simplemerge` or `structuredClone` before you write into it. */
export const DEFAULT_CONFIG: AppConfig = deepFreeze<AppConfig>({
  app: {
    name: DEFAULT_APPLICATION_NAME,
    window: {
      width: 960,
      height: 700,
      resizable: true,
      alwaysOnTop: false,
      onboardingFullscreenEnabled: false,
    },
    overlay: {
      size: { ...BASE_OVERLAY_GEOMETRY.compactTranscription },
      opacity: 1,
      excludeFromCapture: false,
      idleQuickLineEnabled: true,
      idleQuickLineSnoozedUntilMs: 0,
      liveTranscriptPreviewMode: "compact",
      liveTranscriptPreviewWidth: "standard",
      positionMode: "fixed",
    },
    audioCues: { start: true, stop: true },
    appearance: { theme: "system" },
    startup: { launchAtLogin: false, startMinimized: false },
    microphone: { permissionMode: "per_recording", inputDeviceId: "" },
    copilot: { includeScreenshot: true, openChatByDefaultOnHotkey: false },
    privacy: { historyRetentionDays: 90, persistAudio: true, persistScreenshots: true },
    baseAssistantHotkey: DEFAULT_BASE_ASSISTANT_HOTKEY,
    dictationLatchKey: DEFAULT_DICTATION_LATCH_KEY,
    copilotLatchKey: DEFAULT_COPILOT_LATCH_KEY,
    muteSystemAudioOnHotkeyRecording: true,
  },
  output: { paste: true, clipboard: true },
  cleanupRules: cloneDefaultCleanupRules(),
  routing: { transcription: { mode: "cloud" }, meeting: { mode: "cloud" } },
  localTranscription: { model: DEFAULT_LOCAL_TRANSCRIPTION_MODEL },
  localCleanup: { model: LOCAL_CLEANUP_MODEL_ID },
  meeting: { localModel: LOCAL_MEETING_MODEL_ID, captureMode: "both", identifySpeakers: true },
  modes: {
    transcription: {
      improveWriting: { startMode: "rewrite", lastSelection: null },
      transcription: { language: "en", languageHints: [] },
    },
    dictation: {},
    copilot: {},
    copilotChat: {},
  },
  userContext: { background: "", writingStyle: "" },
});
