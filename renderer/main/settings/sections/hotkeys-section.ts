import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type { HotkeySettings } from "../../../../src/shared/settings/app-config.ts";
import { deriveHotkeySettings } from "../../state/derived-hotkeys.ts";
import type { SettingsSection } from "../settings-section.ts";

export const hotkeysSection: SettingsSection<HotkeySettings> = {
  project: ({ app }) => deriveHotkeySettings(app),
  normalize: deriveHotkeySettings,
  save: (draft) => bridge().saveHotkeys(draft),
};
