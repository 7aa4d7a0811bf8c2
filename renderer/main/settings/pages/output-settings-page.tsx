import { SettingsActionsMenu } from "../../layout/settings-actions-menu.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { SettingsPage } from "../../layout/settings-page.tsx";
import { SettingsSectionPanel } from "../../layout/settings-section-panel.tsx";
import type { SettingsPageProps } from "../settings-page-props.ts";
import { SwitchRow } from "../switch-row.tsx";
import { useSettingsSection } from "../use-settings-section.ts";

export function OutputSettingsPage({ isActive, onOpenResetDialog }: SettingsPageProps) {
  const { draft, change } = useSettingsSection("output");
  return (
    <SettingsSectionPanel id="settings-section-output" isActive={isActive}>
      <SettingsPage
        title="Output"
        description="Choose what the desktop app does with each result"
        headerAction={<SettingsActionsMenu onReset={onOpenResetDialog} />}
      >
        <SettingsCard title="Result handling">
          <SwitchRow
            title="Auto-paste"
            description="Paste the result into the app you were using"
            checked={draft.paste}
            onChange={(paste) => change({ paste })}
          />
          <SwitchRow
            title="Copy to clipboard"
            description="Keep a copy of each result in your clipboard"
            checked={draft.clipboard}
            onChange={(clipboard) => change({ clipboard })}
          />
        </SettingsCard>
      </SettingsPage>
    </SettingsSectionPanel>
  );
}
