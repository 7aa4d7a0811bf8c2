import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type { AppSection } from "../../../../src/shared/settings/app-config.ts";
import type { SettingsSection } from "../settings-section.ts";

export const copilotSection: SettingsSection<AppSection["copilot"]> = {
  project: ({ app }) => app.copilot,
  save: (copilot) => bridge().saveConfig({ app: { copilot } }),
};
