import { Textarea } from "../../../ui/textarea.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { SettingsRow } from "../../layout/settings-row.tsx";
import { StatusLine } from "../../layout/status-line.tsx";
import { splitWords, TagInput } from "../../layout/tag-input.tsx";
import { ReplaceRulesEditor } from "../replace-rules-editor.tsx";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";
import { findLongText, findWordsFault } from "../text-limits.ts";
import { useSettingsSection } from "../use-settings-section.ts";

export function TextCleanupSettingsPage(page: ResettablePageProps) {
  const { draft, change } = useSettingsSection("cleanup");
  const longText = findLongText(draft.otherInstructions);
  return (
    <ResettablePage
      {...page}
      id="text-cleanup"
      title="Text Cleanup"
      description="Clean up dictated text before it is pasted"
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
            value={draft.vocabularyHints.join(", ")}
            affordanceText="+ Add custom word"
            helperText="Press Enter to add"
            onChange={(text) => change({ vocabularyHints: splitWords(text) })}
          />
          <StatusLine message={findWordsFault(draft.vocabularyHints)} isError />
        </SettingsRow>
      </SettingsCard>
      <SettingsCard
        title="Other instructions"
        description="Extra cleanup rules Tovrin should follow when it cleans dictated text."
      >
        <Textarea
          id="cleanup-other-instructions"
          rows={5}
          aria-label="Other instructions"
          placeholder="e.g., Keep product names in title case and preserve markdown bullets."
          aria-invalid={longText !== ""}
          value={draft.otherInstructions}
          onChange={({ target }) => change({ otherInstructions: target.value })}
        />
        <StatusLine message={longText} isError />
      </SettingsCard>
      <SettingsCard
        title="Replace rules"
        description="Replace specific words or phrases automatically, like turning 'gonna' into 'going to'."
      >
        <ReplaceRulesEditor />
      </SettingsCard>
    </ResettablePage>
  );
}
