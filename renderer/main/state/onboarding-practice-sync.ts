import type { EngineCommands } from "../../../src/shared/engine/engine-commands.ts";
import { callEngineCommand, subscribeEngineState } from "./engine-client.ts";
import { useSignedInOnboardingStore } from "./signed-in-onboarding-store.ts";

type PracticeSelection = Parameters<EngineCommands["setOnboardingPractice"]>;

const NO_PRACTICE: PracticeSelection = [null, null];

function getOnboardingPracticeSelection(): PracticeSelection {
  const { isOpen, practiceFeature, practiceStartPlan } = useSignedInOnboardingStore.getState();
  return isOpen && practiceFeature ? [practiceFeature, practiceStartPlan] : NO_PRACTICE;
}

/**
 * Keeps the engine told which practice step is shown; one that reloaded is told again. What is said
 * into another program counts as practised too, but runs by the settings, like any other day.
 */
export function syncOnboardingPracticeToEngine(): () => void {
  let sent = "";
  let hasKeyboard = document.hasFocus();
  const sendNews = async () => {
    const selection = hasKeyboard ? getOnboardingPracticeSelection() : NO_PRACTICE;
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
  const followKeyboard = ({ type }: Event) => {
    hasKeyboard = type === "focus";
    sendNews();
  };
  for (const type of ["focus", "blur"]) addEventListener(type, followKeyboard);
  const stops = [
    subscribeEngineState(({ reset }) => {
      if (reset) sent = "";
      else if (!sent) sendNews();
    }),
    useSignedInOnboardingStore.subscribe(sendNews),
  ];
  sendNews();
  return () => {
    for (const type of ["focus", "blur"]) removeEventListener(type, followKeyboard);
    for (const stop of stops) stop();
  };
}
