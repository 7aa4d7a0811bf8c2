import { useEffect } from "react";
import type {
  ImproveWritingStartMode,
  ProcessingRoute,
} from "../../../../src/shared/settings/app-config.ts";
import {
  normalizeWhisperLanguageHints,
  WHISPER_LANGUAGE_OPTIONS,
} from "../../../../src/shared/settings/languages.ts";
import { Checkbox } from "../../../ui/checkbox.tsx";
import { Keycap } from "../../../ui/keycap.tsx";
import { NativeSelect } from "../../../ui/native-select.tsx";
import { ChoiceLabel } from "../../layout/choice-label.tsx";
import { SettingsActionsMenu } from "../../layout/settings-actions-menu.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { SettingsPage } from "../../layout/settings-page.tsx";
import { SettingsRow } from "../../layout/settings-row.tsx";
import { SettingsSectionPanel } from "../../layout/settings-section-panel.tsx";
import { useRuntimeStateField } from "../../state/runtime-state.ts";
import { type Choice, ChoiceRows } from "../choice-rows.tsx";
import { ensureLocalModelSelection, refreshLocalModel } from "../local-model-status.ts";
import { LocalModelsGroup } from "../local-models-group.tsx";
import type { SettingsPageProps } from "../settings-page-props.ts";
import type { TranscriptionSettingsDraft } from "../settings-ui-store.ts";
import { useSettingsSection } from "../use-settings-section.ts";

const REWRITE_STARTS: readonly Choice<ImproveWritingStartMode>[] = [
  {
    value: "rewrite",
    title: "Always use AI rewrite",
    description: "New recordings start in polished rewrite mode.",
  },
  {
    value: "raw",
    title: "Do not improve by default",
    description: "New recordings start as plain transcription.",
  },
  {
    value: "remember",
    title: "Remember my last choice",
    description: "Use whichever mode you last selected.",
  },
];

const ROUTES: readonly Choice<ProcessingRoute>[] = [
  {
    value: "cloud",
    title: "Cloud",
    description: "Usually faster and more accurate. Audio is processed securely in the cloud.",
  },
  {
    value: "local",
    title: "Local",
    description: "Runs on your computer for more privacy. Usually slower and less accurate.",
  },
];

const PREVIEWS: readonly Choice<TranscriptionSettingsDraft["liveTranscriptPreviewMode"]>[] = [
  { value: "off", title: "Off", description: "Hide the live transcript above the mini bar." },
  {
    value: "compact",
    title: "Compact",
    description: "Show the latest three lines while Dictation or Copilot is running.",
  },
  {
    value: "full",
    title: "Full transcript",
    description: "Grow with the transcript up to half of the active screen, then scroll.",
  },
];

const PREVIEW_WIDTHS: readonly [
  TranscriptionSettingsDraft["liveTranscriptPreviewWidth"],
  string,
][] = [
  ["standard", "Standard"],
  ["wide", "Wide"],
  ["extra-wide", "Extra wide"],
];

const LANGUAGE_ID = "transcription-language-select";
const WIDTH_ID = "live-transcript-preview-width";

function LanguageCard() {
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

function LiveTranscriptCard() {
  const { draft, change } = useSettingsSection("transcription");
  return (
    <SettingsCard
      title="Live transcript"
      description="Choose how much live text appears above the mini bar while recording."
    >
      <ChoiceRows
        name="live-transcript-preview"
        label="Live transcript preview"
        value={draft.liveTranscriptPreviewMode}
        choices={PREVIEWS}
        onChange={(liveTranscriptPreviewMode) => change({ liveTranscriptPreviewMode })}
      />
      <SettingsRow
        title={<label htmlFor={WIDTH_ID}>Transcript width</label>}
        description="Choose how many words fit on each line in Compact and Full transcript views."
        control={
          <NativeSelect
            id={WIDTH_ID}
            className="w-40"
            disabled={draft.liveTranscriptPreviewMode === "off"}
            value={draft.liveTranscriptPreviewWidth}
            onChange={({ target }) =>
              change({
                liveTranscriptPreviewWidth:
                  target.value as TranscriptionSettingsDraft["liveTranscriptPreviewWidth"],
              })
            }
          >
            {PREVIEW_WIDTHS.map(([width, label]) => (
              <option key={width} value={width}>
                {label}
              </option>
            ))}
          </NativeSelect>
        }
      />
    </SettingsCard>
  );
}

export function DictationModeSettingsPage({ isActive, onOpenResetDialog }: SettingsPageProps) {
  const { draft, change } = useSettingsSection("transcription");
  const { cloudAccess } = useRuntimeStateField("authState").entitlements;
  const { localModel } = draft;
  // Also when a discard, a reset or another computer brings another model back.
  useEffect(() => {
    if (isActive) refreshLocalModel("dictation", localModel);
  }, [isActive, localModel]);
  useEffect(() => {
    if (isActive) refreshLocalModel("cleanup");
  }, [isActive]);

  return (
    <SettingsSectionPanel id="settings-section-transcription" isActive={isActive}>
      <SettingsPage
        title="Dictation Mode"
        description="Choose how Dictation runs on this computer"
        headerAction={<SettingsActionsMenu onReset={onOpenResetDialog} />}
      >
        <LanguageCard />
        <SettingsCard
          title="AI rewrite"
          description={
            <>
              During a recording, press{" "}
              <Keycap size="compact">
                <span aria-hidden>`&nbsp;</span>Backtick
              </Keycap>{" "}
              to toggle AI rewrite.
            </>
          }
        >
          <ChoiceRows
            name="transcription-improve-writing-start"
            label="AI rewrite"
            value={draft.improveWritingStartMode}
            choices={REWRITE_STARTS}
            onChange={(improveWritingStartMode) => change({ improveWritingStartMode })}
          />
        </SettingsCard>
        <SettingsCard title="Processing">
          <ChoiceRows
            name="transcription-mode"
            label="Processing"
            value={draft.mode}
            choices={cloudAccess ? ROUTES : ROUTES.filter(({ value }) => value === "local")}
            onChange={(mode) => {
              change({ mode });
              if (mode === "local") ensureLocalModelSelection();
            }}
          />
        </SettingsCard>
        <LocalModelsGroup />
        <LiveTranscriptCard />
      </SettingsPage>
    </SettingsSectionPanel>
  );
}
