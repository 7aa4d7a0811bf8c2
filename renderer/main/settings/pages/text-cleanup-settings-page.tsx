import { Textarea } from "../../../ui/textarea.tsx";
import { SettingsActionsMenu } from "../../layout/settings-actions-menu.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { SettingsPage } from "../../layout/settings-page.tsx";
import { SettingsRow } from "../../layout/settings-row.tsx";
import { SettingsSectionPanel } from "../../layout/settings-section-panel.tsx";
import { TagInput } from "../../layout/tag-input.tsx";
import { ReplaceRulesEditor } from "../replace-rules-editor.tsx";
import type { SettingsPageProps } from "../settings-page-props.ts";
import { useSettingsSection } from "../use-settings-section.ts";

export function TextCleanupSettingsPage({ isActive, onOpenResetDialog }: SettingsPageProps) {
  const { draft, change } = useSettingsSection("cleanup");
  return (
    <SettingsSectionPanel id="settings-section-text-cleanup" isActive={isActive}>
      <SettingsPage
        title="Text Cleanup"
        description="Clean up dictated text before it is pasted"
        headerAction={<SettingsActionsMenu onReset={onOpenResetDialog} />}
      >
        <SettingsCard
          title="Vocabulary"
          description="Names or terms Tovrin should recognize more reliably"
        >
          <SettingsRow
            title={<label htmlFor="cleanup-custom-words">Custom words</label>}
            description="Add names, brands, and terms Tovrin should recognize more reliably."
          >
            <TagInput
              id="cleanup-custom-words"
              value={draft.vocabularyHintsText}
              affordanceText="+ Add custom word"
              helperText="Press Enter to add"
              onChange={(vocabularyHintsText) => change({ vocabularyHintsText })}
            />
          </SettingsRow>
        </SettingsCard>
        <SettingsCard
          title="Other instructions"
          description="Extra cleanup rules Tovrin should follow when it cleans dictated text."
        >
          <Textarea
            rows={5}
            aria-label="Other instructions"
            placeholder="e.g., Keep product names in title case and preserve markdown bullets."
            value={draft.otherInstructions}
            onChange={({ target }) => change({ otherInstructions: target.value })}
          />
        </SettingsCard>
        <SettingsCard
          title="Replace rules"
          description="Replace specific words or phrases automatically, like turning 'gonna' into 'going to'."
        >
          <ReplaceRulesEditor
            rules={draft.replaceRules}
            onChange={(replaceRules) => change({ replaceRules })}
          />
        </SettingsCard>
      </SettingsPage>
    </SettingsSectionPanel>
  );
}
