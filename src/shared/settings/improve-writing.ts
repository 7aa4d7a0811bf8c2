import type { AppConfig, ImproveWritingPreferences } from "./app-config.ts";
import { DEFAULT_CONFIG } from "./config-defaults.ts";

export function getImproveWritingPreferencesFromConfig(
  config: AppConfig = DEFAULT_CONFIG,
): ImproveWritingPreferences {
  return config.modes.transcription.improveWriting;
}

/** Whether a new recording starts with the rewrite on. */
export function getEffectiveOverlayImproveWritingEnabled(config?: AppConfig): boolean {
  const { startMode, lastSelection } = getImproveWritingPreferencesFromConfig(config);
  if (startMode === "remember" && lastSelection !== null) return lastSelection;
  return startMode !== "raw";
}
