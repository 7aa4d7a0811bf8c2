import path from "node:path";
import { app } from "electron";
import { LOCAL_CLEANUP_MODEL_CATALOG } from "../../shared/models/local-model-catalog.ts";
import type {
  LocalModelStatus,
  ModelInspection,
  ModelInstallProgress,
} from "../../shared/models/model-status.ts";
import { LOCAL_CLEANUP_MODEL_ID } from "../../shared/settings/local-model-ids.ts";
import type { InstallListener } from "./install-progress.ts";
import { inspectInstalledModel } from "./installed-model.ts";
import { CLEANUP_MODEL_FILE } from "./local-model-files.ts";
import { downloadModel, type ModelDownloadOptions } from "./model-download.ts";
import { getLocalModelManifest } from "./model-downloads.ts";
import { getVerifiedInstallStatus, removeVerifiedModel } from "./model-installer.ts";
import type { ModelLocation } from "./model-staging.ts";

const { label } = LOCAL_CLEANUP_MODEL_CATALOG;

const getLocalCleanupModelRoot = (): string => path.join(app.getPath("userData"), "offline-models");

function locate(): ModelLocation {
  const manifest = getLocalModelManifest(LOCAL_CLEANUP_MODEL_ID);
  return {
    userDataDir: app.getPath("userData"),
    finalDir: path.join(getLocalCleanupModelRoot(), manifest.modelId, manifest.version),
    manifest,
  };
}

/** The file that the cleanup helper loads. */
export const getLocalCleanupModelPath = (): string =>
  path.join(locate().finalDir, CLEANUP_MODEL_FILE);

export function getLocalCleanupModelStatus(): LocalModelStatus {
  const location = locate();
  const status = getVerifiedInstallStatus(location);
  return {
    ...status,
    progressPct: status.pct,
    directory: location.finalDir,
    runtime: "gguf-llama",
    displayName: label,
  };
}

export function checkLocalCleanupModel(): Promise<ModelInspection> {
  const { finalDir, manifest } = locate();
  return inspectInstalledModel(finalDir, manifest);
}

export const removeLocalCleanupModel = () =>
  removeVerifiedModel({ ...locate(), allowedRoot: getLocalCleanupModelRoot() });

export const downloadLocalCleanupModel = (
  onProgress: InstallListener,
  options: ModelDownloadOptions,
): Promise<ModelInstallProgress> =>
  downloadModel(locate(), onProgress, { label, readyLabel: `${label} ready` }, options);
