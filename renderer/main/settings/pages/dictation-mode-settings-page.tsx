import { useEffect } from "react";
import type {
  ImproveWritingStartMode,
  ProcessingRoute,
} from "../../../../src/shared/settings/app-config.ts";
import { Keycap } from "../../../ui/keycap.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { useRuntimeStateField } from "../../state/runtime-state.ts";
import { type Choice, ChoiceRows } from "../choice-rows.tsx";
import { DictationLanguageCard } from "../dictation-language-card.tsx";
import { LiveTranscriptCard } from "../live-transcript-card.tsx";
import {
  ensureLocalModelSelection,
  refreshLocalModel,
} from "../local-models/local-model-status.ts";
import { LocalModelsGroup } from "../local-models/local-models-group.tsx";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";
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

export function DictationModeSettingsPage(page: ResettablePageProps) {
  const { draft, change } = useSettingsSection("transcription");
  const { cloudAccess } = useRuntimeStateField("authState").entitlements;
  const { localModel } = draft;
  // Also when a discard, a reset or another computer brings another model back.
  useEffect(() => {
    if (page.isActive) refreshLocalModel("dictation", localModel);
  }, [page.isActive, localModel]);
  useEffect(() => {
    if (page.isActive) refreshLocalModel("cleanup");
  }, [page.isActive]);

  return (
    <ResettablePage
      {...page}
      id="transcription"
      title="Dictation Mode"
      description="Choose how Dictation runs on this computer"
    >
      <DictationLanguageCard />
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
    </ResettablePage>
  );
}
