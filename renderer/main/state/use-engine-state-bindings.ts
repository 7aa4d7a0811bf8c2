import { useEffect } from "react";
import { raiseHistoryNoticesFromEngineState } from "../history/history-notices-from-engine.ts";
import { bindMeetingUiStoreToEngineState } from "../meetings/meeting-ui-store.ts";
import { bindDictationSnapshotStoreToEngineState } from "./dictation-snapshot-store.ts";
import { syncOnboardingPracticeToEngine } from "./onboarding-practice-sync.ts";

/** Keeps the window's stores in step with the voice engine. */
export function useEngineStateBindings(): void {
  useEffect(() => {
    const stops = [
      bindDictationSnapshotStoreToEngineState(),
      bindMeetingUiStoreToEngineState(),
      raiseHistoryNoticesFromEngineState(),
      syncOnboardingPracticeToEngine(),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}
