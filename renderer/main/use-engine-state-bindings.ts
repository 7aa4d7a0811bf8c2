import { useEffect } from "react";
import { bindDictationSnapshotStoreToEngineState } from "./state/dictation-snapshot-store.ts";
import { bindMeetingUiStoreToEngineState } from "./state/meeting-ui-store.ts";
import { syncOnboardingPracticeToEngine } from "./state/onboarding-practice-sync.ts";

/** Keeps the window's stores in step with the voice engine. */
export function useEngineStateBindings(): void {
  useEffect(() => {
    const stops = [
      bindDictationSnapshotStoreToEngineState(),
      bindMeetingUiStoreToEngineState(),
      syncOnboardingPracticeToEngine(),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}
