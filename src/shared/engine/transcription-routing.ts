import type { ProcessingRoute } from "../settings/app-config.ts";
import { type RuntimeAdapterStore, runtimeState } from "./runtime-adapter.ts";

/** Whoever has no right to the cloud is heard on this computer, whatever the settings say. */
const chooseRoute = (mayUseCloud: boolean, wanted: ProcessingRoute = "cloud"): ProcessingRoute =>
  mayUseCloud ? wanted : "local";

/** Where the settings of this moment want speech to be understood. A recording has its own route. */
export const getTranscriptionRoutingMode = ({
  authState,
  config,
}: Pick<RuntimeAdapterStore, "authState" | "config"> = runtimeState): ProcessingRoute =>
  chooseRoute(authState.entitlements.cloudAccess, config?.routing.transcription.mode);

/** The same for a meeting, which takes a right of its own. */
export const getMeetingRoutingMode = ({ authState, config } = runtimeState): ProcessingRoute =>
  chooseRoute(authState.entitlements.meetingCloudAccess, config?.routing.meeting.mode);
