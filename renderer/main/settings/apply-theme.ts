import type { ThemeMode } from "../../../src/shared/settings/app-config.ts";

/** Shows a theme in this window before it is saved. */
export function applyThemeToDocument(theme: ThemeMode): void {
  if (theme === "system") delete document.documentElement.dataset.theme;
  else document.documentElement.dataset.theme = theme;
}
