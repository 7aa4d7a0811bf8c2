import type { PublicAuthState } from "../../shared/cloud/account.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import { deepFreeze } from "../../shared/settings/deep-freeze.ts";
import { fieldsOf, isRecord } from "../../shared/value-kinds.ts";
import {
  type ModelState,
  PERMISSION_STATES,
  type PermissionState,
  type VoiceCapabilitySnapshot,
} from "../../shared/voice-capability/voice-start.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";

/** Each answers at once, as the snapshot does. One that throws leaves its part "unknown". */
interface VoiceCapabilityReaders {
  getPermissions: () => unknown;
  getTranscriptionStatus: () => unknown;
  getCleanupStatus: () => unknown;
  getMeetingStatus: () => unknown;
}

interface CapabilitySources {
  revision: number;
  authState: PublicAuthState;
  config: AppConfig;
  permissions: unknown;
  transcriptionModelStatus: unknown;
  cleanupModelStatus: unknown;
  meetingModelStatus: unknown;
}

export function createVoiceCapabilityService(
  ctx: Pick<IpcHandlerContext, "getAuthState" | "getConfig">,
  readers: VoiceCapabilityReaders,
) {
  let revision = 0;
  let latest: VoiceCapabilitySnapshot | null = null;

  function refresh(): VoiceCapabilitySnapshot {
    revision += 1;
    latest = buildVoiceCapabilitySnapshot({
      revision,
      authState: ctx.getAuthState(),
      config: ctx.getConfig(),
      permissions: readGuarded(readers.getPermissions),
      transcriptionModelStatus: readGuarded(readers.getTranscriptionStatus),
      cleanupModelStatus: readGuarded(readers.getCleanupStatus),
      meetingModelStatus: readGuarded(readers.getMeetingStatus),
    });
    return latest;
  }

  /** The latest snapshot reads no files again. */
  return { refresh, getSnapshot: () => latest ?? refresh() };
}

function buildVoiceCapabilitySnapshot(sources: CapabilitySources): VoiceCapabilitySnapshot {
  const { authState, config } = sources;
  const { cloudAccess, copilotAccess, meetingAccess, meetingCloudAccess } = authState.entitlements;
  const permissions = fieldsOf(sources.permissions);
  return deepFreeze({
    revision: sources.revision,
    updatedAtMs: Date.now(),
    auth: {
      authenticated: authState.isAuthenticated,
      cloudAccess,
      copilotAccess,
      meetingAccess,
      meetingCloudAccess,
    },
    routes: {
      transcription: config.routing.transcription.mode,
      meeting: config.routing.meeting.mode,
    },
    models: {
      transcription: normalizeModelState(sources.transcriptionModelStatus),
      cleanup: normalizeModelState(sources.cleanupModelStatus),
      meeting: normalizeModelState(sources.meetingModelStatus),
    },
    permissions: {
      microphone: normalizePermission(permissions.microphone),
      accessibility: normalizePermission(permissions.accessibility),
      inputMonitoring: normalizePermission(permissions.inputMonitoring),
    },
  });
}

/** An install in any phase but the download counts as missing: the user may have to act on it. */
export function normalizeModelState(status: unknown): ModelState {
  if (!isRecord(status)) return "unknown";
  const { downloaded, state, phase, error } = status;
  if (downloaded === true || state === "ready") return "ready";
  if (state === "downloading" || phase === "downloading") return "downloading";
  if (state === "failed" || error) return "failed";
  return state === "missing" || downloaded === false ? "missing" : "unknown";
}

function normalizePermission(value: unknown): PermissionState {
  if (value === "not_granted") return "denied";
  return PERMISSION_STATES.find((state) => state === value) ?? "unknown";
}

function readGuarded(read: () => unknown): unknown {
  try {
    return read();
  } catch {
    return undefined;
  }
}
