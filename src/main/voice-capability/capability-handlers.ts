import { app } from "electron";
import { canHear } from "../../shared/models/model-status.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { getLocalCleanupModelStatus } from "../models/cleanup-model.ts";
import { getLocalTranscriptionModelStatus } from "../models/dictation-models.ts";
import { getMeetingModelStatus } from "../models/meeting-model.ts";
import { getMacPermissionStatus } from "../native/platform-permissions.ts";
import { getLiveWindow, sendToSurface } from "../surfaces/window-state.ts";
import { createVoiceCapabilityService } from "./capability-service.ts";

/** Adds the publisher to the context, for the handlers that change what it reports. */
export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  const service = createVoiceCapabilityService(ctx, {
    getTranscriptionStatus: () => {
      const status = getLocalTranscriptionModelStatus(ctx.getConfig());
      return { ...status, downloaded: canHear(status) };
    },
    getCleanupStatus: getLocalCleanupModelStatus,
    getMeetingStatus: getMeetingModelStatus,
    getPermissions: readAnswerablePermissions,
  });
  ctx.publishVoiceCapability = () => {
    if (!getLiveWindow("main")) return;
    sendToSurface("main", "voice-capability-state", service.refresh());
  };
  // Whoever allows Tovrin something on a Mac comes back from the system's settings.
  if (process.platform === "darwin") app.on("browser-window-focus", ctx.publishVoiceCapability);
  registry.handle("voice-capability-get", () => service.refresh());
}

/**
 * macOS cannot say whether input monitoring is allowed, and asks for the microphone only when it is
 * first opened. Reported as "unknown", either would block every start for good.
 */
function readAnswerablePermissions(): Record<string, string> {
  const { microphone, accessibility, inputMonitoring } = getMacPermissionStatus();
  return {
    microphone: MICROPHONE_ANSWERS[microphone] ?? microphone,
    accessibility,
    inputMonitoring: inputMonitoring === "manual_check_required" ? "unsupported" : inputMonitoring,
  };
}

const MICROPHONE_ANSWERS: Record<string, string> = {
  "not-determined": "unsupported",
  restricted: "denied",
};
