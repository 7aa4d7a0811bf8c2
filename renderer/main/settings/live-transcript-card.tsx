import { NativeSelect } from "../../ui/native-select.tsx";
import { SettingsCard } from "../layout/settings-card.tsx";
import { SettingsRow } from "../layout/settings-row.tsx";
import { type Choice, ChoiceRows } from "./choice-rows.tsx";
import type { TranscriptionSettingsDraft } from "./sections/transcription-section.ts";
import { useSettingsSection } from "./use-settings-section.ts";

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

const WIDTH_ID = "live-transcript-preview-width";

export function LiveTranscriptCard() {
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
