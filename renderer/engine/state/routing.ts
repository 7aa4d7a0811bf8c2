import {
  type RuntimeAdapterStore,
  runtimeState,
} from "../../../src/shared/engine/runtime-adapter.ts";
import type { ProcessingRoute } from "../../../src/shared/settings/app-config.ts";

/** Where the settings of this moment want speech to be understood. A recording has its own route. */
export function getTranscriptionRoutingMode({
  authState,
  config,
}: Pick<RuntimeAdapterStore, "authState" | "config"> = runtimeState): ProcessingRoute {
  const isCloud = authState.entitlements.cloudAccess;
  return isCloud && config?.routing.transcription.mode !== "local" ? "cloud" : "local";
}
