import type {
  ModelCheckAnswer,
  ModelDownloadAnswer,
  ModelInspection,
  ModelInstallProgress,
  ModelInstallStatus,
  ModelRemovalAnswer,
  ModelStatusAnswer,
} from "../../shared/models/model-status.ts";
import {
  LOCAL_CLEANUP_MODEL_ID,
  LOCAL_MEETING_MODEL_ID,
  sanitizeLocalTranscriptionModel,
} from "../../shared/settings/local-model-ids.ts";
import { denyFeature, denyModelCheck } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { sendToSurface } from "../surfaces/window-state.ts";
import {
  checkLocalCleanupModel,
  downloadLocalCleanupModel,
  getLocalCleanupModelStatus,
  removeLocalCleanupModel,
} from "./cleanup-model.ts";
import {
  checkLocalTranscriptionModel,
  chooseLocalTranscriptionModel,
  downloadLocalTranscriptionModel,
  getLocalTranscriptionModelStatus,
  getModelDirectory,
  removeLocalTranscriptionModel,
} from "./dictation-models.ts";
import type { InstallListener } from "./install-progress.ts";
import { getLocalCleanupService } from "./local-cleanup-service.ts";
import { getLocalRealtimeAsrService } from "./local-realtime-asr-service.ts";
import {
  downloadMeetingModel,
  getMeetingModelPaths,
  getMeetingModelStatus,
} from "./meeting-model.ts";

type ProgressChannel =
  | "local-transcription-model-download-progress"
  | "local-cleanup-download-progress"
  | "meeting-model-download-progress";

const messageOf = (error: unknown, fallback: string): string =>
  (error instanceof Error && error.message) || fallback;

/** The files of the local models: their status, and all that settings pages can do with them. */
export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  const isSignedIn = () => ctx.getAuthState().isAuthenticated;

  function readStatus(
    identity: { modelId: string } | { modelSize: string },
    read: () => ModelStatusAnswer,
  ): ModelStatusAnswer {
    const nobody = Object.fromEntries(Object.keys(identity).map((name) => [name, ""]));
    if (!isSignedIn()) return { downloaded: false, ...nobody, error: denyFeature().error };
    try {
      return read();
    } catch (error) {
      return { downloaded: false, ...identity, error: messageOf(error, "") };
    }
  }

  async function check(
    inspect: () => Promise<ModelInspection>,
    failure: string,
  ): Promise<ModelCheckAnswer> {
    if (!isSignedIn()) return denyModelCheck();
    try {
      return { success: true, ...(await inspect()) };
    } catch (error) {
      return { success: false, outcome: "check-failed", error: messageOf(error, failure) };
    }
  }

  async function download(
    channel: ProgressChannel,
    install: (onProgress: InstallListener) => Promise<ModelInstallProgress | ModelInstallStatus>,
    failure: string,
  ): Promise<ModelDownloadAnswer> {
    if (!isSignedIn()) return denyFeature();
    try {
      const outcome = await install((progress) => void sendToSurface("main", channel, progress));
      ctx.publishVoiceCapability?.();
      return { success: true, ...outcome };
    } catch (error) {
      return { success: false, state: "failed", error: messageOf(error, failure) };
    }
  }

  async function remove(
    deleteFiles: () => Promise<{ removed: true; directory: string }>,
    failure: string,
  ): Promise<ModelRemovalAnswer> {
    if (!isSignedIn()) return denyFeature();
    try {
      const outcome = await deleteFiles();
      ctx.publishVoiceCapability?.();
      return { success: true, ...outcome };
    } catch (error) {
      return { success: false, error: messageOf(error, failure) };
    }
  }

  registry.handle("get-local-transcription-model-status", (_sender, modelId) =>
    readStatus({ modelId }, () => getLocalTranscriptionModelStatus(ctx.getConfig(), modelId)),
  );
  registry.handle("check-local-transcription-model", (_sender, modelId) =>
    check(
      () => checkLocalTranscriptionModel(chooseLocalTranscriptionModel(ctx.getConfig(), modelId)),
      "Could not check the dictation model files.",
    ),
  );
  registry.handle("download-local-transcription-model", (_sender, modelId, again = false) => {
    const model = chooseLocalTranscriptionModel(ctx.getConfig(), modelId);
    return download(
      "local-transcription-model-download-progress",
      (onProgress) =>
        downloadLocalTranscriptionModel(model, onProgress, {
          again,
          withPromotionLock: (promote) =>
            getLocalRealtimeAsrService().withModelFilesReleased(getModelDirectory(model), promote),
        }),
      "Local dictation download failed.",
    );
  });
  registry.handle("remove-local-transcription-model", (_sender, modelId) => {
    // Without a name it is not the configured model: nobody loses that one by mistake.
    const model = sanitizeLocalTranscriptionModel(modelId);
    return remove(
      () =>
        getLocalRealtimeAsrService().withModelFilesReleased(getModelDirectory(model), () =>
          removeLocalTranscriptionModel(model),
        ),
      "Could not remove the dictation model.",
    );
  });

  registry.handle("get-local-cleanup-model-status", () =>
    readStatus({ modelId: LOCAL_CLEANUP_MODEL_ID }, getLocalCleanupModelStatus),
  );
  registry.handle("check-local-cleanup-model", () =>
    check(checkLocalCleanupModel, "Could not check the cleanup model files."),
  );
  registry.handle("download-local-cleanup-model", (_sender, again = false) =>
    download(
      "local-cleanup-download-progress",
      (onProgress) =>
        downloadLocalCleanupModel(onProgress, {
          again,
          withPromotionLock: (promote) => getLocalCleanupService().withModelFilesReleased(promote),
        }),
      "Tovrin Cleanup download failed.",
    ),
  );
  registry.handle("remove-local-cleanup-model", () =>
    remove(
      () => getLocalCleanupService().withModelFilesReleased(removeLocalCleanupModel),
      "Could not remove Tovrin Cleanup.",
    ),
  );

  registry.handle("get-local-meeting-model-status", () =>
    readStatus({ modelSize: LOCAL_MEETING_MODEL_ID }, getMeetingModelStatus),
  );
  registry.handle("download-local-meeting-model", () =>
    download(
      "meeting-model-download-progress",
      (onProgress) =>
        downloadMeetingModel(onProgress, {
          withPromotionLock: (promote) =>
            getLocalRealtimeAsrService().withModelFilesReleased(
              getMeetingModelPaths().multitalkerDir,
              promote,
            ),
        }),
      "Tovrin Local Meetings download failed.",
    ),
  );
}
