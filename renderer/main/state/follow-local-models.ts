import {
  refreshMeetingLocalModelStatus,
  refreshTranscriptionLocalModelStatus,
} from "../settings/local-model-status.ts";
import { getRuntimeAuthState, getRuntimeConfig, subscribeRuntimeField } from "./runtime-state.ts";

function refresh({ isAccountNew }: { isAccountNew: boolean }): void {
  const config = getRuntimeConfig();
  if (!config) return;
  const { routing, localTranscription, meeting } = config;
  const { cloudAccess, meetingCloudAccess } = getRuntimeAuthState().entitlements;
  if (routing.transcription.mode === "local" || (isAccountNew && !cloudAccess)) {
    refreshTranscriptionLocalModelStatus(localTranscription.model);
  }
  if (routing.meeting.mode === "local" || (isAccountNew && !meetingCloudAccess)) {
    refreshMeetingLocalModelStatus(meeting.localModel);
  }
}

/**
 * Looks after the local models that are in use. An account that may not use the cloud is offered
 * them too, so each change of the account has them looked at.
 */
export function followLocalModels(): void {
  subscribeRuntimeField("authState", () => refresh({ isAccountNew: true }));
  subscribeRuntimeField("config", () => refresh({ isAccountNew: false }));
}
