/*
 * Decides whether Copilot can be used now and, if not, gives the reason as text for the user.
 * Cloud access is required in every case; after that a ready start plan can outweigh the routing
 * setting.
 */
import { getTranscriptionRoutingMode } from "../../../src/shared/engine/transcription-routing.ts";
import {
  isReadyVoiceStartPlan,
  type VoiceStartPlan,
} from "../../../src/shared/voice-capability/voice-start.ts";
import { state } from "./runtime-state.ts";

const NO_CLOUD_REASON =
  "Copilot requires Cloud access. Switch Transcription to Cloud in Settings to use it.";
const LOCAL_MODE_REASON =
  "Copilot is unavailable in Local mode. Switch Transcription to Cloud in Settings to use it.";

export interface CopilotAvailability {
  available: boolean;
  /** Empty when available. */
  reason: string;
}

export function getCopilotAvailability(
  startPlan: VoiceStartPlan | null = null,
): CopilotAvailability {
  if (!state.authState.entitlements.cloudAccess) {
    return { available: false, reason: NO_CLOUD_REASON };
  }
  // Checked before the setting, so a ready cloud plan makes Copilot available even in local mode.
  // A plan for the local route does not refuse by itself; the routing mode then decides.
  if (isReadyVoiceStartPlan(startPlan) && startPlan.route === "cloud") {
    return { available: true, reason: "" };
  }
  if (getTranscriptionRoutingMode() === "local") {
    return { available: false, reason: LOCAL_MODE_REASON };
  }
  return { available: true, reason: "" };
}
