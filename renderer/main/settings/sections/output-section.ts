import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type { OutputSettings } from "../../../../src/shared/settings/app-config.ts";
import type { SettingsSection } from "../settings-section.ts";

export const outputSection: SettingsSection<OutputSettings> = {
  project: ({ output }) => ({
    paste: output.paste !== false,
    clipboard: output.clipboard !== false,
  }),
  save: (draft) => bridge().saveConfig({ output: draft }),
};
