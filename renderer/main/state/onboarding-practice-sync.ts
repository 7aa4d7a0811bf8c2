import {
  callEngineCommand,
  subscribeEngineState,
} from "../../../src/shared/engine/engine-client.ts";
import type { EngineCommands } from "../../../src/shared/engine/engine-commands.ts";
import { useSignedInOnboardingStore } from "./signed-in-onboarding-store.ts";

type PracticeSelection = Parameters<EngineCommands["setOnboardingPractice"]>;

function getOnboardingPracticeSelection(): PracticeSelection {
  const { isOpen, practiceFeature, practiceStartPlan } = useSignedInOnboardingStore.getState();
  return isOpen && practiceFeature ? [practiceFeature, practiceStartPlan] : [null, null];
}

/** Keeps the engine told which practice step is shown; one that reloaded is told again. */
export function syncOnboardingPracticeToEngine(): () => void {
  let sent = "";
  const sendNews = async () => {
    const selection = getOnboardingPracticeSelection();
    const text = JSON.stringify(selection);
    if (text === sent) return;
    sent = text;
    try {
      await callEngineCommand("setOnboardingPractice", ...selection);
    } catch {
      // The next change or the engine's next words bring another try.
      if (sent === text) sent = "";
    }
  };
  const stops = [
    subscribeEngineState(({ reset }) => {
      if (reset) sent = "";
      else if (!sent) sendNews();
    }),
    useSignedInOnboardingStore.subscribe(sendNews),
  ];
  sendNews();
  return () => {
    for (const stop of stops) stop();
  };
}
