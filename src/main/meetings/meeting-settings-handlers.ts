import { app } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { OperationFailure } from "../../shared/ipc/operation-result.ts";
import type { AppConfig, DeepPartial } from "../../shared/settings/app-config.ts";
import { LOCAL_MEETING_MODEL_ID } from "../../shared/settings/local-model-ids.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { denyFeature, hasEntitlement } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { getMeetingModelStatus } from "../models/meeting-model.ts";
import { persistLocalConfig } from "../settings/persist-settings.ts";
import { isDebugAudioWanted, saveMeetingDebugAudio } from "./debug-audio.ts";

export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  function save<Answer>(
    patch: DeepPartial<AppConfig>,
    answerWith: (saved: AppConfig) => Answer,
  ): ({ success: true } & Answer) | OperationFailure {
    if (!hasEntitlement(ctx, "meetingAccess")) {
      return denyFeature("Sign in to use meeting features.");
    }
    try {
      const saved = persistLocalConfig(ctx, simplemerge(ctx.getConfig(), patch));
      return { success: true, ...answerWith(saved) };
    } catch (error) {
      return denyFeature(errorMessage(error));
    }
  }

  registry.handle("save-meeting-settings", (_sender, form) => {
    if (!hasEntitlement(ctx, "meetingAccess")) return denyFeature();
    const mode = form.mode === "local" ? "local" : "cloud";
    if (mode === "cloud" && !hasEntitlement(ctx, "meetingCloudAccess")) return denyFeature();
    if (mode === "local" && !getMeetingModelStatus().downloaded) {
      return denyFeature("Selected local model is not available. Download it first.");
    }
    return save(
      { routing: { meeting: { mode } }, meeting: { localModel: LOCAL_MEETING_MODEL_ID } },
      (config) => ({ meeting: config.meeting, routing: config.routing, config }),
    );
  });

  registry.handle("save-meeting-capture-mode", (_sender, { captureMode }) =>
    save({ meeting: { captureMode } }, ({ meeting }) => ({ captureMode: meeting.captureMode })),
  );

  registry.handle("save-meeting-identify-speakers", (_sender, { identifySpeakers }) =>
    save({ meeting: { identifySpeakers } }, ({ meeting }) => ({
      identifySpeakers: meeting.identifySpeakers,
    })),
  );

  registry.handle("get-meeting-debug-audio-enabled", () => ({ enabled: isDebugAudioWanted() }));

  registry.handle("save-meeting-debug-audio", async (_sender, audio) => {
    if (app.isPackaged) {
      return denyFeature("Meeting debug audio is only available in development.");
    }
    try {
      const filePath = await saveMeetingDebugAudio(audio);
      console.info(`[meeting] Speakers/room debug audio saved: ${filePath}`);
      return { success: true, filePath } as const;
    } catch (error) {
      return denyFeature(errorMessage(error));
    }
  });
}
