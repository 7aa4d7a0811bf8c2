import { create } from "zustand";
import type { OnboardingPracticeFeature } from "../../../src/shared/engine/engine-commands.ts";
import { handleSelectTab } from "../state/main-view-navigation.ts";
import { useSignedInOnboardingStore } from "../state/signed-in-onboarding-store.ts";
import { trackUiAnalyticsEvent } from "../state/ui-analytics.ts";
import {
  getCurrentOnboardingStep,
  getNextOnboardingStep,
  getOnboardingProgress,
  getOnboardingStatus,
  markOnboardingCompleted,
  markOnboardingStepDone,
  ONBOARDING_STEPS,
  type OnboardingProgress,
  type OnboardingStep,
  setCurrentOnboardingStep,
  setOnboardingStatus,
  startFirstTimeOnboarding,
} from "./onboarding-record.ts";

export const PERSONALIZATION_PAGES = ["shortcuts", "words", "style"] as const;
export type PersonalizationPage = (typeof PERSONALIZATION_PAGES)[number];

/** What a practice's field holds. */
interface PracticeText {
  text: string;
  /** Spoken, and not only typed. */
  hasResult: boolean;
}

const NOTHING_PRACTISED: PracticeText = { text: "", hasResult: false };

interface WalkthroughStore extends Record<OnboardingPracticeFeature, PracticeText> {
  /** None is the last screen. */
  step: OnboardingStep | null;
  page: PersonalizationPage;
  progress: OnboardingProgress;
  isReplay: boolean;
}

/** Where the user stands in the walkthrough. */
export const useWalkthroughStore = create<WalkthroughStore>(() => ({
  step: getCurrentOnboardingStep(),
  page: "shortcuts",
  progress: getOnboardingProgress(),
  isReplay: false,
  dictation: NOTHING_PRACTISED,
  copilot: NOTHING_PRACTISED,
}));

const { getState, setState } = useWalkthroughStore;

function showStep(step: OnboardingStep | null): void {
  setCurrentOnboardingStep(step);
  if (step === null && getOnboardingStatus() !== "completed") setOnboardingStatus("completed");
  setState({ step, page: "shortcuts", progress: getOnboardingProgress() });
}

/** A reply that was drafted already stays to be seen. */
function forgetPractice(): void {
  const { progress, copilot } = getState();
  setState({
    dictation: NOTHING_PRACTISED,
    copilot: progress.copilot ? copilot : NOTHING_PRACTISED,
  });
}

/** A neighbour of the shown personalization page; none when another step is to come. */
function getNeighbourPage(distance: 1 | -1): PersonalizationPage | undefined {
  const { step, page } = getState();
  if (step !== "personalization") return undefined;
  return PERSONALIZATION_PAGES[PERSONALIZATION_PAGES.indexOf(page) + distance];
}

function advance(): void {
  const page = getNeighbourPage(1);
  if (page) {
    setState({ page });
    return;
  }
  const { step } = getState();
  const next = step && getNextOnboardingStep(step);
  if (step && !next) markOnboardingCompleted();
  showStep(next);
}

function leave(): void {
  useSignedInOnboardingStore.getState().close();
  setState({ isReplay: false });
  handleSelectTab("dictation");
}

export const walkthrough = {
  /** Goes on from where the record stands, also when it was changed elsewhere. */
  resume(): void {
    showStep(getCurrentOnboardingStep());
    forgetPractice();
  },
  practise: (feature: OnboardingPracticeFeature, practised: Partial<PracticeText>) =>
    setState((store) => ({ [feature]: { ...store[feature], ...practised } })),
  markDone: (step: OnboardingStep) => setState({ progress: markOnboardingStepDone(step) }),
  continue: advance,
  skip(): void {
    trackUiAnalyticsEvent("onboarding_step_skipped", { step: getState().step ?? "done" });
    advance();
  },
  goBack(): void {
    const page = getNeighbourPage(-1);
    const { step } = getState();
    const previous = step && ONBOARDING_STEPS[ONBOARDING_STEPS.indexOf(step) - 1];
    if (page) setState({ page });
    else if (previous) showStep(previous);
  },
  exit(): void {
    trackUiAnalyticsEvent("onboarding_paused", { step: getState().step ?? "done" });
    if (getOnboardingStatus() !== "completed") setOnboardingStatus("paused");
    leave();
  },
  start: leave,
  replay(): void {
    trackUiAnalyticsEvent("onboarding_replayed");
    startFirstTimeOnboarding();
    setState({ isReplay: true });
    walkthrough.resume();
  },
};
