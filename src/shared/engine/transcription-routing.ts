import type { ProcessingRoute } from "../settings/app-config.ts";
import { type RuntimeAdapterStore, runtimeState } from "./runtime-adapter.ts";

/** Where the settings of this moment want speech to be understood. A recording has its own route. */
export function getTranscriptionRoutingMode({
  authState,
  config,
}: Pick<RuntimeAdapterStore, "authState" | "config"> = runtimeState): ProcessingRoute {
  const isCloud = authState.entitlements.cloudAccess;
  return isCloud && config?.routing.transcription.mode !== "local" ? "cloud" : "local";
}
