import { expect, it } from "vitest";
import type { VoiceCapabilitySnapshot } from "../../../src/shared/voice-capability/voice-start.ts";
import { ALL_READY } from "../state/voice-capability.fixture.ts";
import { planOnboardingPractice } from "./practice-plan.ts";

const LOCAL = { routes: { ...ALL_READY.routes, transcription: "local" } } as const;
const NO_CLOUD = { auth: { ...ALL_READY.auth, cloudAccess: false } };
const without = (...models: (keyof VoiceCapabilitySnapshot["models"])[]) => ({
  models: { ...ALL_READY.models, ...Object.fromEntries(models.map((model) => [model, "missing"])) },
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
    const plan = planOnboardingPractice({ ...ALL_READY, ...differences }, feature);
    return plan.ready ? `${plan.intent} ${plan.route}` : plan.blocker.code;
  });
  expect(plans).toEqual(expected);
});
