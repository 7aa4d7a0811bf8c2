import { SettingsCard } from "../../layout/settings-card.tsx";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";
import { SwitchRow } from "../switch-row.tsx";
import { useSettingsSection } from "../use-settings-section.ts";

export function OutputSettingsPage(page: ResettablePageProps) {
  const { draft, change } = useSettingsSection("output");
  return (
    <ResettablePage
      {...page}
      id="output"
      title="Output"
      description="Choose what the desktop app does with each result"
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
    </ResettablePage>
  );
}
