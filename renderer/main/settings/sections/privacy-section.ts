import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type {
  AppSection,
  HistoryRetentionDays,
} from "../../../../src/shared/settings/app-config.ts";
import type { SettingsSection } from "../settings-section.ts";

export const privacySection: SettingsSection<AppSection["privacy"]> = {
  project: ({ app }) => app.privacy,
  save: (privacy) => bridge().saveConfig({ app: { privacy } }),
};

/** What a shorter time costs, which nobody can take back; empty for a longer one. */
export function describeHistoryLoss(
  saved: HistoryRetentionDays,
  wanted: HistoryRetentionDays,
): string {
  const isShorter = wanted !== 0 && (saved === 0 || wanted < saved);
  if (!isShorter) return "";
  return `History older than ${wanted} days will be deleted when Tovrin next starts.`;
}
