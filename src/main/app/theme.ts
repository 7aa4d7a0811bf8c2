import { nativeTheme } from "electron";
import type { AppConfig, ThemeMode } from "../../shared/settings/app-config.ts";
import { normalizeThemeMode } from "../../shared/settings/config-normalize.ts";

export { normalizeThemeMode };

export function getThemeModeFromConfig(config: AppConfig): ThemeMode {
  return normalizeThemeMode(config.app.appearance.theme);
}

export function applyNativeTheme(config: AppConfig): ThemeMode {
  const mode = getThemeModeFromConfig(config);
  nativeTheme.themeSource = mode;
  return mode;
}
