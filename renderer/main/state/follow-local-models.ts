import { followModelDownloads, refreshLocalModel } from "../settings/local-model-status.ts";
import { getRuntimeAuthState, getRuntimeConfig, subscribeRuntimeField } from "./runtime-state.ts";

function refresh({ isAccountNew }: { isAccountNew: boolean }): void {
  const config = getRuntimeConfig();
  if (!config) return;
  const { routing, localTranscription } = config;
  const { cloudAccess, meetingCloudAccess } = getRuntimeAuthState().entitlements;
  if (routing.transcription.mode === "local" || (isAccountNew && !cloudAccess)) {
    refreshLocalModel("dictation", localTranscription.model);
  }
  if (routing.meeting.mode === "local" || (isAccountNew && !meetingCloudAccess)) {
    refreshLocalModel("meeting");
  }
}

/**
 * Looks after the local models that are in use. An account that may not use the cloud is offered
 * them too, so each change of the account has them looked at.
 */
export function followLocalModels(): void {
  followModelDownloads();
  subscribeRuntimeField("authState", () => refresh({ isAccountNew: true }));
  subscribeRuntimeField("config", () => refresh({ isAccountNew: false }));
}
