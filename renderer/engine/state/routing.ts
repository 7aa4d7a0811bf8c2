import {
  type RuntimeAdapterStore,
  runtimeState,
} from "../../../src/shared/engine/runtime-adapter.ts";
import type { ProcessingRoute } from "../../../src/shared/settings/app-config.ts";

type RouteOverride = { mode?: unknown } | null | undefined;
type RouteState = Pick<RuntimeAdapterStore, "authState" | "config">;

const isRoute = (mode: unknown): mode is ProcessingRoute => mode === "local" || mode === "cloud";

const hasCloudAccess = ({ authState }: RouteState = runtimeState): boolean =>
  authState.entitlements.cloudAccess;

const configuredRoute = ({ config }: RouteState = runtimeState): ProcessingRoute =>
  config?.routing.transcription.mode === "local" ? "local" : "cloud";

export function getTranscriptionRoutingMode(
  override: RouteOverride,
  state: RouteState = runtimeState,
): ProcessingRoute {
  if (!hasCloudAccess(state)) return "local";
  return isRoute(override?.mode) ? override.mode : configuredRoute(state);
}

export function shouldUseCloudDictationPipeline(): boolean {
  return hasCloudAccess() && configuredRoute() === "cloud";
}

export function shouldUseCloudCopilotPipeline(): boolean {
  return hasCloudAccess();
}

/** Whether a recording of this task will need a fresh sign-in when it ends. */
export function shouldKickOffCloudAuthPreflight(task: unknown): boolean {
  if (!hasCloudAccess()) return false;
  if (task === "copilot" || task === "copilotChat") return true;
  return (task === "transcription" || task === "dictation") && configuredRoute() === "cloud";
}

export function getExecutionModeForRequestMode(
  mode: unknown,
  { transcriptionRouteOverride }: { transcriptionRouteOverride?: RouteOverride } = {},
): ProcessingRoute {
  const isWriting = mode === "transcription" || mode === "dictation";
  return isWriting ? getTranscriptionRoutingMode(transcriptionRouteOverride) : "cloud";
}
