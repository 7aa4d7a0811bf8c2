import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type {
  ModelDownloadAnswer,
  ModelInstallProgress,
  ModelStatusAnswer,
} from "../../../../src/shared/models/model-status.ts";
import {
  LOCAL_CLEANUP_MODEL_ID,
  LOCAL_DICTATION_MODEL_IDS,
  LOCAL_MEETING_MODEL_ID,
} from "../../../../src/shared/settings/local-model-ids.ts";
import { settingsDraftController } from "../settings-draft-controller.ts";
import { type LocalModelUiStatus, useSettingsUiStore } from "../settings-ui-store.ts";
import {
  describeModelProgress,
  describeModelStatus,
  FILE_TEXTS,
  type ModelTexts,
  type ShownModel,
  UNKNOWN_STATUS,
} from "./describe-model-status.ts";
import { pickAvailableDictationModel } from "./pick-available-dictation-model.ts";

// What the settings pages know of the three local models: whether they are there, and how their
// downloads go.

type LocalModelKind = "dictation" | "cleanup" | "meeting";

interface LocalModel {
  /** Where the store keeps its status and its download. */
  fields: readonly [
    status:
      | "transcriptionLocalModelStatus"
      | "offlineCleanupModelStatus"
      | "meetingLocalModelStatus",
    download: "transcriptionDownloadState" | "offlineCleanupDownloadState" | "meetingDownloadState",
  ];
  getModelId(): string;
  readStatus(modelId: string): Promise<ModelStatusAnswer>;
  download(modelId: string, again: boolean): Promise<ModelDownloadAnswer>;
  texts: ModelTexts;
  operation: string;
  /** Told wherever the user is by then. */
  downloaded: string;
}

const MODELS: Record<LocalModelKind, LocalModel> = {
  dictation: {
    fields: ["transcriptionLocalModelStatus", "transcriptionDownloadState"],
    getModelId: () => useSettingsUiStore.getState().transcriptionSettings.localModel,
    readStatus: (modelId) => bridge().getLocalTranscriptionModelStatus(modelId),
    download: (modelId, again) => bridge().downloadLocalTranscriptionModel(modelId, again),
    texts: FILE_TEXTS,
    operation: "Dictation model download",
    downloaded: "Local dictation model downloaded.",
  },
  cleanup: {
    fields: ["offlineCleanupModelStatus", "offlineCleanupDownloadState"],
    getModelId: () => LOCAL_CLEANUP_MODEL_ID,
    readStatus: () => bridge().getLocalCleanupModelStatus(),
    download: (_modelId, again) => bridge().downloadLocalCleanupModel(again),
    texts: FILE_TEXTS,
    operation: "cleanup model download",
    downloaded: "Tovrin Cleanup downloaded.",
  },
  meeting: {
    fields: ["meetingLocalModelStatus", "meetingDownloadState"],
    getModelId: () => LOCAL_MEETING_MODEL_ID,
    readStatus: () => bridge().getLocalMeetingModelStatus(),
    download: () => bridge().downloadLocalMeetingModel(),
    texts: {
      ready: "Tovrin Local Meetings available ✓",
      readyButton: "Re-download",
      missing: "Meeting model is not downloaded",
      missingButton: "Download model",
    },
    operation: "Meetings model download",
    downloaded: "Tovrin Local Meetings downloaded.",
  },
};

const POLL_MS = 1000;
const polls = new Map<LocalModelKind, ReturnType<typeof setTimeout>>();

/** The status of one dictation model must not stand beside the name of another. */
const isShown = (kind: LocalModelKind, modelId: string) => modelId === MODELS[kind].getModelId();

function show(kind: LocalModelKind, modelId: string, { download, ...status }: ShownModel): void {
  const [statusField, downloadField] = MODELS[kind].fields;
  useSettingsUiStore.setState({
    [statusField]: { ...status, modelId },
    [downloadField]: download,
  });
  // Also for a download that was begun before this page was loaded, and whose end was missed.
  clearTimeout(polls.get(kind));
  if (download.busy) polls.set(kind, setTimeout(refreshLocalModel, POLL_MS, kind));
}

const newestRequests = new Map<string, number>();

/** Answers the model's state, also when a newer question or another choice keeps it off the page. */
export async function refreshLocalModel(
  kind: LocalModelKind,
  modelId = MODELS[kind].getModelId(),
): Promise<LocalModelUiStatus["state"]> {
  const request = (newestRequests.get(modelId) ?? 0) + 1;
  newestRequests.set(modelId, request);
  const { readStatus, texts } = MODELS[kind];
  let shown: ShownModel;
  try {
    shown = describeModelStatus(await readStatus(modelId), texts);
  } catch {
    shown = UNKNOWN_STATUS;
  }
  if (newestRequests.get(modelId) === request && isShown(kind, modelId)) {
    show(kind, modelId, shown);
  }
  return shown.state;
}

/** Runs until the model is there or the download has failed; a second call meanwhile does nothing. */
export async function downloadLocalModel(
  kind: LocalModelKind,
  modelId = MODELS[kind].getModelId(),
  { again = false } = {},
): Promise<void> {
  const { fields, download, operation, downloaded } = MODELS[kind];
  const [statusField, downloadField] = fields;
  if (useSettingsUiStore.getState()[downloadField].busy) return;
  if (isShown(kind, modelId)) {
    const start = { state: "downloading", downloadedBytes: 0, totalBytes: 0, pct: 0 } as const;
    show(kind, modelId, describeModelProgress(start));
  }
  let failure: unknown;
  try {
    const answer = await download(modelId, again);
    if (!answer.success) failure = new Error(answer.error || "Download failed.");
  } catch (error) {
    failure = error;
  }
  const state = await refreshLocalModel(kind, modelId);
  // The one that was there before is no success of this download.
  if (!failure || (state === "ready" && !again)) {
    const { toast } = await import("sonner");
    // What an earlier try has left.
    toast.dismiss(operation);
    toast.success(downloaded);
    return;
  }
  if (state === "missing" && isShown(kind, modelId)) {
    const status = useSettingsUiStore.getState()[statusField];
    useSettingsUiStore.setState({ [statusField]: { ...status, text: "Download failed" } });
  }
  const { showUserFacingErrorToast } = await import("../../state/user-facing-error-toast.ts");
  showUserFacingErrorToast(failure, operation);
}

function receiveProgress(kind: LocalModelKind, progress: ModelInstallProgress): void {
  if (!isShown(kind, progress.modelId)) return;
  if (progress.state === "ready" || progress.state === "failed") {
    refreshLocalModel(kind, progress.modelId);
  } else if (useSettingsUiStore.getState()[MODELS[kind].fields[0]].state !== "ready") {
    show(kind, progress.modelId, describeModelProgress(progress));
  }
}

/** For the window's whole life. */
export function followModelDownloads(): void {
  bridge().onLocalTranscriptionModelDownloadProgress((progress) =>
    receiveProgress("dictation", progress),
  );
  bridge().onLocalCleanupDownloadProgress((progress) => receiveProgress("cleanup", progress));
  bridge().onMeetingModelDownloadProgress((progress) => receiveProgress("meeting", progress));
}

/** Whoever turns to Local is offered a model that is on this computer already. */
export async function ensureLocalModelSelection(): Promise<void> {
  const { getModelId, readStatus } = MODELS.dictation;
  const preferredModel = getModelId();
  const localModel = await pickAvailableDictationModel({
    preferredModel,
    modelIds: Object.values(LOCAL_DICTATION_MODEL_IDS),
    getStatus: readStatus,
  }).catch(() => preferredModel);
  // The user may have chosen something else meanwhile.
  if (useSettingsUiStore.getState().transcriptionSettings.mode !== "local") return;
  if (getModelId() === preferredModel) {
    settingsDraftController.updateDraft("transcription", { localModel });
  }
  await refreshLocalModel("dictation");
}
