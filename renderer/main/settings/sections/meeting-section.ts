import { bridge } from "../../../../src/shared/ipc/page-bridge.ts";
import type { ProcessingRoute } from "../../../../src/shared/settings/app-config.ts";
import { LOCAL_MEETING_MODEL_ID } from "../../../../src/shared/settings/local-model-ids.ts";
import { getRuntimeAuthState } from "../../state/runtime-state.ts";
import type { SettingsSection } from "../settings-section.ts";

interface MeetingSettingsDraft {
  mode: ProcessingRoute;
  /** Whether the account may choose the cloud. */
  cloudEnabled: boolean;
  localModel: string;
}

/** Whoever may not use the cloud for meetings transcribes them on this computer. */
function createDraft(mode: ProcessingRoute): MeetingSettingsDraft {
  const cloudEnabled = getRuntimeAuthState().entitlements.meetingCloudAccess;
  return {
    mode: cloudEnabled ? mode : "local",
    cloudEnabled,
    localModel: LOCAL_MEETING_MODEL_ID,
  };
}

export const meetingSection: SettingsSection<MeetingSettingsDraft> = {
  project: ({ routing }) => createDraft(routing.meeting.mode),
  normalize: ({ mode }) => createDraft(mode),
  async save({ mode, localModel }) {
    if (!getRuntimeAuthState().entitlements.meetingAccess) {
      throw new Error("Sign in to configure meeting settings.");
    }
    return bridge().saveMeetingSettings({ mode, localModel });
  },
};
