import { SettingsActionsMenu } from "../../layout/settings-actions-menu.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { SettingsPage } from "../../layout/settings-page.tsx";
import { SettingsSectionPanel } from "../../layout/settings-section-panel.tsx";
import type { SettingsPageProps } from "../settings-page-props.ts";
import { SwitchRow } from "../switch-row.tsx";
import { useSettingsSection } from "../use-settings-section.ts";

export function CopilotModeSettingsPage({ isActive, onOpenResetDialog }: SettingsPageProps) {
  const { draft, change } = useSettingsSection("copilot");
  return (
    <SettingsSectionPanel id="settings-section-copilot" isActive={isActive}>
      <SettingsPage
        title="Copilot"
        description="Choose how Copilot starts. Selected text is included only when it can be tied to the active source window."
        headerAction={<SettingsActionsMenu onReset={onOpenResetDialog} />}
      >
        <SettingsCard title="Default context">
          <SwitchRow
            title="Include screenshot by default"
            description="Capture the active window automatically when you start Copilot"
            checked={draft.includeScreenshot}
            onChange={(includeScreenshot) => change({ includeScreenshot })}
          />
          <SwitchRow
            title="Open Copilot chat by default on hotkey"
            description="Open Copilot Chat immediately when you press the Copilot hotkey and keep listening while you speak"
            checked={draft.openChatByDefaultOnHotkey}
            onChange={(openChatByDefaultOnHotkey) => change({ openChatByDefaultOnHotkey })}
          />
        </SettingsCard>
      </SettingsPage>
    </SettingsSectionPanel>
  );
}
