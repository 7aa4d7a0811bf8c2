import { LOCAL_DICTATION_MODEL_CATALOG } from "../../../../src/shared/models/local-model-catalog.ts";
import { Badge } from "../../../ui/badge.tsx";
import { NativeSelect } from "../../../ui/native-select.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { useRuntimeStateField } from "../../state/runtime-state.ts";
import { transcriptionSection } from "../sections/transcription-section.ts";
import {
  type LocalModelDownloadState,
  type LocalModelUiStatus,
  useSettingsUiStore,
} from "../settings-ui-store.ts";
import { useSettingsSection } from "../use-settings-section.ts";
import { LocalModelCard } from "./local-model-card.tsx";
import { createModelTarget, useModelFiles } from "./local-model-files.ts";
import { downloadLocalModel } from "./local-model-status.ts";
import { ModelFilesDialog } from "./model-files-dialog.tsx";

const CHECKING: { status: LocalModelUiStatus; download: LocalModelDownloadState } = {
  status: { text: "Checking status…", state: "missing" },
  download: {
    busy: true,
    buttonLabel: "Checking…",
    progressVisible: false,
    progressPct: 0,
    progressLabel: "",
  },
};

function describeUse(isInUse: boolean, isReady: boolean): string {
  if (isInUse) return "Dictation runs on this computer using the models below.";
  return isReady
    ? "Dictation is using Cloud. These models are ready whenever you switch Processing to Local."
    : "Dictation is using Cloud. Download a model here to be able to switch Processing to Local.";
}

/** The two models that dictation on this computer stands on. */
export function LocalModelsGroup() {
  const { draft, change } = useSettingsSection("transcription");
  const saved = useRuntimeStateField("config");
  const dictationStatus = useSettingsUiStore((store) => store.transcriptionLocalModelStatus);
  const dictationDownload = useSettingsUiStore((store) => store.transcriptionDownloadState);
  const cleanupStatus = useSettingsUiStore((store) => store.offlineCleanupModelStatus);
  const cleanupDownload = useSettingsUiStore((store) => store.offlineCleanupDownloadState);
  const files = useModelFiles();
  const dictation = createModelTarget("dictation", draft.localModel);
  const cleanup = createModelTarget("cleanup");
  const isInUse = saved !== null && transcriptionSection.project(saved).mode === "local";
  const shown =
    dictationStatus.modelId === draft.localModel
      ? { status: dictationStatus, download: dictationDownload }
      : CHECKING;

  return (
    <SettingsCard
      title="Tovrin Local"
      description={describeUse(isInUse, shown.status.state === "ready")}
      status={
        <Badge variant={isInUse ? "default" : "secondary"}>
          {isInUse ? "In use" : "Not in use"}
        </Badge>
      }
    >
      <LocalModelCard
        id="local-dictation-model-card"
        actionButtonId="local-transcription-model-download-btn"
        title="Dictation model"
        model={dictation.model}
        {...shown}
        isUnsaved={draft.mode === "local" && !isInUse}
        onDownload={() => downloadLocalModel("dictation")}
        onCheck={() => files.check(dictation)}
        onRemove={() => files.askForRemoval(dictation)}
        onDelete={() => files.deleteDownload(dictation)}
        control={
          <NativeSelect
            id="local-transcription-model-select"
            aria-label="Dictation model"
            className="max-w-sm"
            value={draft.localModel}
            onChange={({ target }) => change({ localModel: target.value })}
          >
            {LOCAL_DICTATION_MODEL_CATALOG.map(({ id, label, sizeLabel }) => (
              <option key={id} value={id}>
                {`${label} — ${sizeLabel}`}
              </option>
            ))}
          </NativeSelect>
        }
      />
      <LocalModelCard
        id="local-cleanup-model-card"
        actionButtonId="offline-cleanup-download-btn"
        title="Cleanup model"
        model={{
          ...cleanup.model,
          description: "Polishes local dictation privately on your computer.",
        }}
        status={cleanupStatus}
        download={cleanupDownload}
        onDownload={() => downloadLocalModel("cleanup")}
        onCheck={() => files.check(cleanup)}
        onRemove={() => files.askForRemoval(cleanup)}
        onDelete={() => files.deleteDownload(cleanup)}
      />
      <ModelFilesDialog files={files} />
    </SettingsCard>
  );
}
