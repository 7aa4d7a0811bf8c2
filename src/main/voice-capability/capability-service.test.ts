import { expect, it } from "vitest";
import { signedOutAuthState } from "../../shared/cloud/account.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { isVoiceCapabilitySnapshot } from "../../shared/voice-capability/voice-start.ts";
import { createVoiceCapabilityService, normalizeModelState } from "./capability-service.ts";

it("reports what it can read, and counts every look", () => {
  const service = createVoiceCapabilityService(
    { getAuthState: signedOutAuthState, getConfig: () => DEFAULT_CONFIG },
    {
      getPermissions: () => ({ microphone: "granted", accessibility: "not_granted" }),
      getTranscriptionStatus: () => ({ downloaded: true }),
      getCleanupStatus: () => {
        throw new Error("unreadable");
      },
      getMeetingStatus: () => ({ downloaded: false }),
    },
  );
  const snapshot = service.getSnapshot();
  expect(isVoiceCapabilitySnapshot(snapshot)).toBe(true);
  expect(snapshot).toMatchObject({
    revision: 1,
    auth: { authenticated: false, cloudAccess: false },
    models: { transcription: "ready", cleanup: "unknown", meeting: "missing" },
    permissions: { microphone: "granted", accessibility: "denied", inputMonitoring: "unknown" },
  });
  expect(service.getSnapshot()).toBe(snapshot);
  expect(service.refresh().revision).toBe(2);
});

it.each([
  [{ downloaded: false, state: "paused" }, "missing"],
  [{ downloaded: false, phase: "downloading", error: "x" }, "downloading"],
  [{ downloaded: false, error: "x" }, "failed"],
  [{ state: "ready" }, "ready"],
  [Promise.resolve({ downloaded: true }), "unknown"],
])("reads the model status %j as %s", (status, state) => {
  expect(normalizeModelState(status)).toBe(state);
});
