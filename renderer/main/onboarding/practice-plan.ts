import type { OnboardingPracticeFeature } from "../../../src/shared/engine/engine-commands.ts";
import {
  planVoiceStart,
  type VoiceCapabilitySnapshot,
  type VoiceStartPlan,
} from "../../../src/shared/voice-capability/voice-start.ts";

const REQUESTS = {
  dictation: { feature: "dictation", intent: "rewrite", presentation: "paste-only" },
  copilot: { feature: "copilot", intent: "ask", presentation: "model-selected" },
} as const;

/** A practice always runs in the cloud: nobody should have to download a model first. */
export function planOnboardingPractice(
  snapshot: VoiceCapabilitySnapshot | null,
  feature: OnboardingPracticeFeature,
): VoiceStartPlan {
  if (snapshot) {
    return planVoiceStart(snapshot, { ...REQUESTS[feature], routePolicy: "cloud-required" });
  }
  const message = "Cloud voice capability is still being determined.";
  return { ready: false, blocker: { code: "capability-unknown", message, action: "retry" } };
}
