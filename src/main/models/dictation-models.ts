import path from "node:path";
import { app } from "electron";
import type {
  LocalModelStatus,
  ModelInspection,
  ModelInstallProgress,
} from "../../shared/models/model-status.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import {
  type LocalDictationModelId,
  sanitizeLocalTranscriptionModel,
} from "../../shared/settings/local-model-ids.ts";
import type { InstallListener } from "./install-progress.ts";
import { inspectInstalledModel } from "./installed-model.ts";
import { downloadModel, type ModelDownloadOptions } from "./model-download.ts";
import { getLocalModelManifest } from "./model-downloads.ts";
import { getVerifiedInstallStatus, removeVerifiedModel } from "./model-installer.ts";
import type { ModelLocation } from "./model-staging.ts";

export const getLocalTranscriptionModelRoot = (): string =>
  path.join(app.getPath("userData"), "local-models");

export const getModelDirectory = (modelId: LocalDictationModelId): string =>
  path.join(getLocalTranscriptionModelRoot(), modelId);

const locate = (modelId: LocalDictationModelId): ModelLocation => ({
  userDataDir: app.getPath("userData"),
  finalDir: getModelDirectory(modelId),
  manifest: getLocalModelManifest(modelId),
});

/** The model that is named, or else the one in the settings. */
export const chooseLocalTranscriptionModel = (
  config: AppConfig,
  modelId = "",
): LocalDictationModelId =>
  sanitizeLocalTranscriptionModel(modelId || config.localTranscription.model);

export function getLocalTranscriptionModelStatus(
  config: AppConfig,
  modelId = "",
): LocalModelStatus {
  const location = locate(chooseLocalTranscriptionModel(config, modelId));
  const status = getVerifiedInstallStatus(location);
  return { ...status, progressPct: status.pct, directory: location.finalDir };
}

export function checkLocalTranscriptionModel(
  modelId: LocalDictationModelId,
): Promise<ModelInspection> {
  const { finalDir, manifest } = locate(modelId);
  return inspectInstalledModel(finalDir, manifest);
}

export const removeLocalTranscriptionModel = (modelId: LocalDictationModelId) =>
  removeVerifiedModel({ ...locate(modelId), allowedRoot: getLocalTranscriptionModelRoot() });

export const downloadLocalTranscriptionModel = (
  modelId: LocalDictationModelId,
  onProgress: InstallListener,
  options: ModelDownloadOptions,
): Promise<ModelInstallProgress> =>
  downloadModel(
    locate(modelId),
    onProgress,
    { label: "local dictation model", readyLabel: "Local dictation ready" },
    options,
  );
