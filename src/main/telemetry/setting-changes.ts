import { errorMessage } from "../../shared/errors/error-message.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import type { AnalyticsClient } from "./analytics-client.ts";

type Value = string | number | boolean;

const asGiven = (value: unknown) => value;
const changed = () => "changed";
const customOrDefault = (value: unknown) => (value ? "custom" : "default");

const TRACKED_SETTINGS: [path: string, setting: string, report: (value: unknown) => unknown][] = [
  ["routing.transcription.mode", "transcription_mode", asGiven],
  ["routing.meeting.mode", "meeting_mode", asGiven],
  ["localTranscription.model", "local_model", asGiven],
  ["localCleanup.model", "local_cleanup_model", asGiven],
  ["modes.transcription.transcription.language", "dictation_language", asGiven],
  ["modes.transcription.improveWriting.startMode", "clean_up_start_mode", asGiven],
  ["app.startup.launchAtLogin", "launch_at_login", asGiven],
  ["app.startup.startMinimized", "start_minimized", asGiven],
  ["output.paste", "output_paste", asGiven],
  ["output.clipboard", "output_clipboard", asGiven],
  ["app.appearance.theme", "theme", asGiven],
  ["app.audioCues.start", "sound_start", asGiven],
  ["app.audioCues.stop", "sound_stop", asGiven],
  ["app.muteSystemAudioOnHotkeyRecording", "mute_system_audio", asGiven],
  ["app.microphone.permissionMode", "mic_permission_mode", asGiven],
  ["app.microphone.inputDeviceId", "microphone", customOrDefault],
  ["app.overlay.idleQuickLineEnabled", "pill_idle_bar", asGiven],
  ["app.overlay.liveTranscriptPreviewMode", "pill_preview_mode", asGiven],
  ["app.overlay.liveTranscriptPreviewWidth", "pill_preview_width", asGiven],
  ["app.overlay.positionMode", "pill_position_mode", asGiven],
  ["app.overlay.excludeFromCapture", "pill_hidden_from_capture", asGiven],
  ["app.copilot.includeScreenshot", "copilot_screenshot", asGiven],
  ["app.copilot.openChatByDefaultOnHotkey", "copilot_open_chat", asGiven],
  ["app.privacy.historyRetentionDays", "history_retention_days", asGiven],
  ["app.privacy.persistAudio", "keep_audio", asGiven],
  ["app.privacy.persistScreenshots", "keep_screenshots", asGiven],
  ["app.baseAssistantHotkey", "hotkey", changed],
  ["app.dictationLatchKey", "dictation_latch_key", changed],
  ["app.copilotLatchKey", "copilot_latch_key", changed],
  ["meeting.captureMode", "meeting_capture", asGiven],
  ["meeting.identifySpeakers", "meeting_identify_speakers", asGiven],
  ["cleanupRules", "cleanup_rules", changed],
];

function valueAt(tree: unknown, path: string): unknown {
  return path
    .split(".")
    .reduce((value, key) => (value as Record<string, unknown> | undefined)?.[key], tree);
}

export function diffTrackedSettings(
  previous: unknown,
  next: unknown,
): { setting: string; value: Value }[] {
  return TRACKED_SETTINGS.flatMap(([path, setting, report]) => {
    const now = valueAt(next, path);
    if (JSON.stringify(valueAt(previous, path)) === JSON.stringify(now)) return [];
    const value = report(now);
    return ["string", "boolean", "number"].includes(typeof value)
      ? [{ setting, value: value as Value }]
      : [];
  });
}

export const engineOf = (config: AppConfig): "local" | "cloud" =>
  config.routing.transcription.mode === "local" ? "local" : "cloud";

/** Told of every change that the user made; never stands in its way. */
export function trackSettingChanges(
  analytics: AnalyticsClient | null,
  previous: AppConfig,
  next: AppConfig,
): void {
  if (!analytics) return;
  try {
    for (const change of diffTrackedSettings(previous, next)) {
      analytics.capture("setting_changed", change);
    }
    if (previous.routing.transcription.mode !== next.routing.transcription.mode) {
      analytics.setPersonProperties({ desktop_engine: engineOf(next) });
    }
  } catch (error) {
    console.warn("Setting analytics skipped:", errorMessage(error));
  }
}
