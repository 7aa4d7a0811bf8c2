import type { VoiceCapabilitySnapshot } from "../../../src/shared/voice-capability/voice-start.ts";

/** Cloud is chosen, and nothing stands in the way of anything. */
export const ALL_READY: VoiceCapabilitySnapshot = {
  revision: 1,
  updatedAtMs: 0,
  auth: {
    authenticated: true,
    cloudAccess: true,
    copilotAccess: true,
    meetingAccess: true,
    meetingCloudAccess: true,
  },
  routes: { transcription: "cloud", meeting: "cloud" },
  models: { transcription: "ready", cleanup: "ready", meeting: "ready" },
  permissions: { microphone: "granted", accessibility: "granted", inputMonitoring: "granted" },
};
