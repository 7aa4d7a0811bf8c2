import type { OnboardingPracticeFeature } from "../../../src/shared/engine/engine-commands.ts";
import {
  planVoiceStart,
  type VoiceCapabilitySnapshot,
  type VoiceStartPlan,
} from "../../../src/shared/voice-capability/voice-start.ts";
import { isHeardHere, planDictation } from "../state/voice-capability-store.ts";

type Blocker = Extract<VoiceStartPlan, { ready: false }>["blocker"];

const blocked = (blocker: Blocker): VoiceStartPlan => ({ ready: false, blocker });

/** Whoever chose Local practises on this computer, without a rewrite where its model is missing. */
export function planOnboardingPractice(
  snapshot: VoiceCapabilitySnapshot | null,
  feature: OnboardingPracticeFeature,
): VoiceStartPlan {
  if (!snapshot) {
    const message = "Cloud voice capability is still being determined.";
    return blocked({ code: "capability-unknown", message, action: "retry" });
  }
  if (feature === "dictation") {
    const isPlain = isHeardHere(snapshot) && snapshot.models.cleanup !== "ready";
    return planDictation(snapshot, isPlain ? "transcribe" : "rewrite");
  }
  if (snapshot.routes.transcription === "local") {
    const message = "You chose Local: what you say stays on this computer.";
    return blocked({ code: "settings-required", message, action: "open-settings" });
  }
  return planVoiceStart(snapshot, {
    feature,
    intent: "ask",
    presentation: "model-selected",
    routePolicy: "cloud-required",
  });
}
