import { canSeeFrontWindow } from "../../../../src/shared/copilot/window-sight.ts";
import type { HistoryRetentionDays } from "../../../../src/shared/settings/app-config.ts";
import { NativeSelect } from "../../../ui/native-select.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { SettingsRow } from "../../layout/settings-row.tsx";
import { StatusLine } from "../../layout/status-line.tsx";
import { DescriptionText } from "../../layout/texts.tsx";
import { DeleteDataCard, type DeleteDataCardProps } from "../delete-data-card.tsx";
import { PrivacyExplanations } from "../privacy-explanations.tsx";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";
import { NO_STATUS } from "../settings-ui-store.ts";
import { SwitchRow } from "../switch-row.tsx";
import { useSettingsSection } from "../use-settings-section.ts";

const RETENTION_ID = "privacy-history-retention";
const RETENTIONS: readonly [HistoryRetentionDays, string][] = [
  [7, "7 days"],
  [30, "30 days"],
  [90, "90 days"],
  [0, "Until deleted"],
];

type PrivacySettingsPageProps = ResettablePageProps & DeleteDataCardProps;

export function PrivacySettingsPage(props: PrivacySettingsPageProps) {
  const { onNavigate, onMeetingHistory, ...page } = props;
  const { draft, status, change } = useSettingsSection("privacy");
  return (
    <ResettablePage
      {...page}
      id="privacy"
      title="Privacy & Data"
      description="Understand cloud processing and manage what stays on this device."
    >
      <PrivacyExplanations onNavigate={onNavigate} />
      <SettingsCard
        title="History on this device"
        description="Choose which attachments to save and how long to keep your history on this device."
      >
        <SwitchRow
          title="Save audio with request history"
          description="Save Dictation/Copilot request recordings locally. Turning this off prevents future saved audio; playback and audio-based retries will be unavailable for those requests."
          checked={draft.persistAudio}
          onChange={(persistAudio) => change({ persistAudio })}
        />
        <SwitchRow
          title="Save screenshots with request history"
          description="Save included screenshots locally. Turning this off does not prevent capturing or sending a screenshot for processing."
          checked={draft.persistScreenshots}
          onChange={(persistScreenshots) => change({ persistScreenshots })}
        />
        <div className="grid gap-2">
          <DescriptionText>
            Changing these toggles does not erase previously saved attachments. Transcripts continue
            to be saved locally.
          </DescriptionText>
          {canSeeFrontWindow() && (
            <DescriptionText>
              To keep Copilot from taking screenshots by itself, turn off “Include screenshot by
              default” under Copilot Mode.
            </DescriptionText>
          )}
        </div>
        <SettingsRow
          title={<label htmlFor={RETENTION_ID}>Remove history from this device after</label>}
          description="Cleanup runs when Tovrin starts. It covers saved requests, saved meetings, and eligible recoverable or failed drafts; recording and finalizing drafts are preserved."
          control={
            <NativeSelect
              id={RETENTION_ID}
              className="w-40"
              value={draft.historyRetentionDays}
              onChange={({ target }) =>
                change({ historyRetentionDays: Number(target.value) as HistoryRetentionDays })
              }
            >
              {RETENTIONS.map(([days, label]) => (
                <option key={days} value={days}>
                  {label}
                </option>
              ))}
            </NativeSelect>
          }
        />
        <StatusLine {...(status.isError ? status : NO_STATUS)} />
      </SettingsCard>
      <DeleteDataCard onNavigate={onNavigate} onMeetingHistory={onMeetingHistory} />
    </ResettablePage>
  );
}
