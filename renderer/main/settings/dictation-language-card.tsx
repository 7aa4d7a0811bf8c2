import {
  normalizeWhisperLanguageHints,
  WHISPER_LANGUAGE_OPTIONS,
} from "../../../src/shared/settings/languages.ts";
import { Checkbox } from "../../ui/checkbox.tsx";
import { NativeSelect } from "../../ui/native-select.tsx";
import { ChoiceLabel } from "../layout/choice-label.tsx";
import { SettingsCard } from "../layout/settings-card.tsx";
import { SettingsRow } from "../layout/settings-row.tsx";
import { useSettingsSection } from "./use-settings-section.ts";

const LANGUAGE_ID = "transcription-language-select";

export function DictationLanguageCard() {
  const { draft, change } = useSettingsSection("transcription");
  const hints = draft.transcriptionLanguageHints;
  const toggle = (code: string) =>
    change({
      transcriptionLanguageHints: normalizeWhisperLanguageHints(
        hints.includes(code) ? hints.filter((hint) => hint !== code) : [...hints, code],
      ),
    });
  return (
    <SettingsCard title="General" description="Language preferences for Dictation">
      <SettingsRow
        title={<label htmlFor={LANGUAGE_ID}>Language</label>}
        description="This setting is shared with your cloud Dictation setup"
        control={
          <NativeSelect
            id={LANGUAGE_ID}
            className="w-64"
            value={draft.transcriptionLanguage}
            onChange={({ target }) =>
              change({
                transcriptionLanguage: target.value,
                transcriptionLanguageHints: target.value === "auto" ? hints : [],
              })
            }
          >
            <option value="auto">Automatic / multiple languages</option>
            {WHISPER_LANGUAGE_OPTIONS.map(({ code, label }) => (
              <option key={code} value={code}>
                {label}
              </option>
            ))}
          </NativeSelect>
        }
      />
      {draft.transcriptionLanguage === "auto" && (
        <SettingsRow
          title="Expected languages"
          description={
            hints.length > 0
              ? "Expect these languages, but allow natural switching."
              : "Detect any supported language."
          }
        >
          <div className="grid grid-cols-2 gap-1 lg:grid-cols-3">
            {WHISPER_LANGUAGE_OPTIONS.map(({ code, label }) => (
              <ChoiceLabel
                key={code}
                label={label}
                control={
                  <Checkbox checked={hints.includes(code)} onCheckedChange={() => toggle(code)} />
                }
              />
            ))}
          </div>
        </SettingsRow>
      )}
    </SettingsCard>
  );
}
