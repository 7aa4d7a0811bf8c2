import path from "node:path";
import { app } from "electron";
import { LOCAL_MEETING_MODEL_CATALOG } from "../../shared/models/local-model-catalog.ts";
import type { LocalModelStatus } from "../../shared/models/model-status.ts";
import { LOCAL_MEETING_MODEL_ID } from "../../shared/settings/local-model-ids.ts";
import { getLocalTranscriptionModelRoot } from "./dictation-models.ts";
import type { InstallListener } from "./install-progress.ts";
import { inspectInstalledModel } from "./installed-model.ts";
import { MEETING_DIARISATION_FILE } from "./local-model-files.ts";
import { downloadModel, type ModelDownloadOptions } from "./model-download.ts";
import { getLocalModelManifest } from "./model-downloads.ts";
import { getVerifiedInstallStatus } from "./model-installer.ts";
import type { ModelLocation } from "./model-staging.ts";

const getMeetingModelDirectory = (): string =>
  path.join(getLocalTranscriptionModelRoot(), LOCAL_MEETING_MODEL_ID);

/** The model consists of two: one hears the words, the other who says them. */
export function getMeetingModelPaths(): { multitalkerDir: string; sortformerPath: string } {
  const modelDir = getMeetingModelDirectory();
  return {
    multitalkerDir: path.join(modelDir, "multitalker"),
    sortformerPath: path.join(modelDir, MEETING_DIARISATION_FILE),
  };
}

const locate = (): ModelLocation => ({
  userDataDir: app.getPath("userData"),
  finalDir: getMeetingModelDirectory(),
  manifest: getLocalModelManifest(LOCAL_MEETING_MODEL_ID),
});

export function getMeetingModelStatus(): LocalModelStatus {
  const status = getVerifiedInstallStatus(locate());
  return { ...status, progressPct: status.pct, modelSize: LOCAL_MEETING_MODEL_ID };
}

export async function downloadMeetingModel(
  onProgress: InstallListener,
  options: ModelDownloadOptions = {},
): Promise<LocalModelStatus> {
  const { label } = LOCAL_MEETING_MODEL_CATALOG;
  const location = locate();
  // To download it again is the only way to mend it. What is damaged counts as missing after a check.
  await inspectInstalledModel(location.finalDir, location.manifest);
  await downloadModel(location, onProgress, { label, readyLabel: "Models ready" }, options);
  return getMeetingModelStatus();
}
