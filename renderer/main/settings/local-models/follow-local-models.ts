import {
  getRuntimeAuthState,
  getRuntimeConfig,
  subscribeRuntimeField,
} from "../../state/runtime-state.ts";
import { keepMeetingsHere } from "./keep-meetings-here.ts";
import { followModelDownloads, refreshLocalModel } from "./local-model-status.ts";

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
  keepMeetingsHere();
  subscribeRuntimeField("authState", () => refresh({ isAccountNew: true }));
  subscribeRuntimeField("config", () => refresh({ isAccountNew: false }));
}
