import { expect, it } from "vitest";
import type { VoiceCapabilitySnapshot } from "../../../src/shared/voice-capability/voice-start.ts";
import { planOnboardingPractice } from "./practice-plan.ts";

const READY: VoiceCapabilitySnapshot = {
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
const LOCAL = { routes: { ...READY.routes, transcription: "local" } } as const;
const NO_CLOUD = { auth: { ...READY.auth, cloudAccess: false } };
const without = (...models: (keyof VoiceCapabilitySnapshot["models"])[]) => ({
  models: { ...READY.models, ...Object.fromEntries(models.map((model) => [model, "missing"])) },
});

it.each<[string, Partial<VoiceCapabilitySnapshot>, dictation: string, copilot: string]>([
  ["Cloud without a model", without("transcription", "cleanup"), "rewrite cloud", "ask cloud"],
  ["Local", LOCAL, "rewrite local", "settings-required"],
  [
    "Local without the cleanup model",
    { ...LOCAL, ...without("cleanup") },
    "transcribe local",
    "settings-required",
  ],
  [
    "Local without a model",
    { ...LOCAL, ...without("transcription") },
    "transcription-model",
    "settings-required",
  ],
  ["an account without the cloud", NO_CLOUD, "rewrite local", "cloud-not-entitled"],
])("practises as it will be used: %s", (_who, differences, ...expected) => {
  const plans = (["dictation", "copilot"] as const).map((feature) => {
    const plan = planOnboardingPractice({ ...READY, ...differences }, feature);
    return plan.ready ? `${plan.intent} ${plan.route}` : plan.blocker.code;
  });
  expect(plans).toEqual(expected);
});
