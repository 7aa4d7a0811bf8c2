import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type { OutputSettings } from "../../../../src/shared/settings/app-config.ts";
import type { SettingsSection } from "../settings-section.ts";

export const outputSection: SettingsSection<OutputSettings> = {
  project: ({ output }) => output,
  save: (output) => bridge().saveConfig({ output }),
};
