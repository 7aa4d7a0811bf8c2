/*
 * Passes the configured theme to Electron, which applies it to the whole application.
 */
import { nativeTheme } from "electron";
import type { AppConfig } from "../../shared/settings/app-config.ts";

export function applyNativeTheme(config: AppConfig): void {
  nativeTheme.themeSource = config.app.appearance.theme;
}
