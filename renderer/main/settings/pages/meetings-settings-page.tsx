import { useEffect } from "react";
import { LOCAL_MEETING_MODEL_CATALOG } from "../../../../src/shared/models/local-model-catalog.ts";
import type { ProcessingRoute } from "../../../../src/shared/settings/app-config.ts";
import { Button } from "../../../ui/button.tsx";
import { Progress } from "../../../ui/progress.tsx";
import { BetaLabel } from "../../layout/beta-label.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { SettingsRow } from "../../layout/settings-row.tsx";
import { HintText } from "../../layout/texts.tsx";
import { type Choice, ChoiceRows } from "../choice-rows.tsx";
import { downloadLocalModel, refreshLocalModel } from "../local-models/local-model-status.ts";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";
import { useSettingsUiStore } from "../settings-ui-store.ts";
import { useSettingsSection } from "../use-settings-section.ts";

const ROUTES: readonly Choice<ProcessingRoute>[] = [
  {
    value: "cloud",
    title: "Cloud",
    description: "Usually faster and more accurate, with speaker separation handled in the cloud",
  },
  {
    value: "local",
    title: "Local",
    description: "Runs on your computer for more privacy. Usually slower and less accurate",
  },
];

function MeetingModelCard() {
  const status = useSettingsUiStore((store) => store.meetingLocalModelStatus);
  const download = useSettingsUiStore((store) => store.meetingDownloadState);
  const { label, sizeLabel, description } = LOCAL_MEETING_MODEL_CATALOG;
  return (
    <SettingsCard>
      <SettingsRow title={label} description={description}>
        <HintText>{`${sizeLabel} · runs fully on this computer.`}</HintText>
      </SettingsRow>
      <SettingsRow
        title="Download status"
        description={<span role="status">{status.text}</span>}
        control={
          <Button
            id="meeting-download-btn"
            variant="outline"
            outOfUse={download.busy}
            onClick={() => downloadLocalModel("meeting")}
          >
            {download.buttonLabel}
          </Button>
        }
      >
        {download.progressVisible && (
          <div className="grid gap-2">
            <Progress value={download.progressPct} aria-label={`${label} download`} />
            {download.progressLabel !== status.text && (
              <HintText className="tabular-nums">{download.progressLabel}</HintText>
            )}
          </div>
        )}
      </SettingsRow>
    </SettingsCard>
  );
}

export function MeetingsSettingsPage(page: ResettablePageProps) {
  const { draft, change } = useSettingsSection("meeting");
  useEffect(() => {
    if (page.isActive) refreshLocalModel("meeting");
  }, [page.isActive]);
  return (
    <ResettablePage
      {...page}
      id="meeting"
      title={<BetaLabel>Meetings</BetaLabel>}
      description="Choose how meetings are transcribed on this computer"
    >
      <SettingsCard title="Processing">
        <ChoiceRows
          name="meeting-mode"
          label="Processing"
          value={draft.mode}
          choices={draft.cloudEnabled ? ROUTES : ROUTES.filter(({ value }) => value === "local")}
          onChange={(mode) => change({ mode })}
        />
      </SettingsCard>
      {draft.mode === "local" && <MeetingModelCard />}
    </ResettablePage>
  );
}
