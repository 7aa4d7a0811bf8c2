import type {
  AppConfig,
  DeepPartial,
  SettingsSectionId,
} from "../../shared/settings/app-config.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";

type Patch = DeepPartial<AppConfig>;

const { app, cleanupRules, localTranscription, meeting, modes, output, routing, userContext } =
  DEFAULT_CONFIG;

const RESET_PATCHES = new Map<SettingsSectionId, Patch>([
  ["user-context", { userContext }],
  ["text-cleanup", { cleanupRules }],
  ["output", { output }],
  [
    "transcription",
    {
      routing: { transcription: routing.transcription },
      localTranscription,
      app: {
        overlay: {
          liveTranscriptPreviewMode: app.overlay.liveTranscriptPreviewMode,
          liveTranscriptPreviewWidth: app.overlay.liveTranscriptPreviewWidth,
        },
      },
      modes: {
        transcription: {
          improveWriting: modes.transcription.improveWriting,
          transcription: { language: modes.transcription.transcription.language },
        },
      },
    },
  ],
  ["copilot", { app: { copilot: app.copilot } }],
  ["meeting", { routing: { meeting: routing.meeting }, meeting }],
  [
    "hotkeys",
    {
      app: {
        baseAssistantHotkey: app.baseAssistantHotkey,
        dictationLatchKey: app.dictationLatchKey,
        copilotLatchKey: app.copilotLatchKey,
      },
    },
  ],
  [
    "app",
    {
      app: {
        appearance: app.appearance,
        overlay: {
          opacity: app.overlay.opacity,
          excludeFromCapture: app.overlay.excludeFromCapture,
          idleQuickLineEnabled: app.overlay.idleQuickLineEnabled,
          idleQuickLineSnoozedUntilMs: app.overlay.idleQuickLineSnoozedUntilMs,
        },
        audioCues: app.audioCues,
        startup: app.startup,
        microphone: app.microphone,
        window: { onboardingFullscreenEnabled: app.window.onboardingFullscreenEnabled },
        muteSystemAudioOnHotkeyRecording: app.muteSystemAudioOnHotkeyRecording,
      },
    },
  ],
  ["privacy", { app: { privacy: app.privacy } }],
]);

/** Empty for a page without settings of its own, such as "account". */
export function buildSectionResetPatch(section: SettingsSectionId): Patch {
  return RESET_PATCHES.get(section) ?? {};
}

export function buildAllSettingsResetPatch(): Patch {
  return [...RESET_PATCHES.values()].reduce<Patch>((all, patch) => simplemerge(all, patch), {});
}
