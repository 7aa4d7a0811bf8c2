import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type { AppSection } from "../../../../src/shared/settings/app-config.ts";
import type { SettingsSection } from "../settings-section.ts";

export const privacySection: SettingsSection<AppSection["privacy"]> = {
  project: ({ app }) => app.privacy,
  save: (privacy) => bridge().saveConfig({ app: { privacy } }),
};
