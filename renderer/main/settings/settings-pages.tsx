import { type ComponentType, useState } from "react";
import {
  SETTINGS_SECTION_IDS,
  type SettingsSectionId,
} from "../../../src/shared/settings/app-config.ts";
import { AccountSettingsPage } from "./pages/account-settings-page.tsx";
import { AppSettingsPage } from "./pages/app-settings-page.tsx";
import { CopilotModeSettingsPage } from "./pages/copilot-mode-settings-page.tsx";
import { DictationModeSettingsPage } from "./pages/dictation-mode-settings-page.tsx";
import { HotkeysSettingsPage } from "./pages/hotkeys-settings-page.tsx";
import { MeetingsSettingsPage } from "./pages/meetings-settings-page.tsx";
import { OutputSettingsPage } from "./pages/output-settings-page.tsx";
import { PrivacySettingsPage } from "./pages/privacy-settings-page.tsx";
import { ProfileSettingsPage } from "./pages/profile-settings-page.tsx";
import { StatsSettingsPage } from "./pages/stats-settings-page.tsx";
import { TextCleanupSettingsPage } from "./pages/text-cleanup-settings-page.tsx";
import type { ResettablePageProps } from "./resettable-page.tsx";

/** What pages can ask for; each takes what it needs. */
interface SettingsPageProps extends ResettablePageProps {
  onNavigate: (page: SettingsSectionId) => void;
  onMeetingHistory: () => void;
  onReplayTutorial: () => void;
}

const PAGES: Record<SettingsSectionId, ComponentType<SettingsPageProps>> = {
  account: AccountSettingsPage,
  stats: StatsSettingsPage,
  "user-context": ProfileSettingsPage,
  "text-cleanup": TextCleanupSettingsPage,
  output: OutputSettingsPage,
  transcription: DictationModeSettingsPage,
  copilot: CopilotModeSettingsPage,
  meeting: MeetingsSettingsPage,
  hotkeys: HotkeysSettingsPage,
  app: AppSettingsPage,
  privacy: PrivacySettingsPage,
};

/** One page is shown; those that were shown before stay mounted, with what is open in them. */
export function SettingsPages({
  page,
  isActive,
  ...actions
}: SettingsPageProps & { page: SettingsSectionId }) {
  const [visited, setVisited] = useState<ReadonlySet<SettingsSectionId>>(new Set([page]));
  if (!visited.has(page)) setVisited(new Set([...visited, page]));
  return SETTINGS_SECTION_IDS.filter((id) => visited.has(id)).map((id) => {
    const Page = PAGES[id];
    return <Page key={id} isActive={isActive && id === page} {...actions} />;
  });
}
