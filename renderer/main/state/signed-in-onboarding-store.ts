import { create } from "zustand";
import type { OnboardingPracticeFeature } from "../../../src/shared/engine/engine-commands.ts";
import type { VoiceStartPlan } from "../../../src/shared/voice-capability/voice-start.ts";

interface OnboardingPractice {
  practiceFeature: OnboardingPracticeFeature | null;
  practiceStartPlan: VoiceStartPlan | null;
}

interface SignedInOnboardingStore extends OnboardingPractice {
  isOpen: boolean;
  hasInitialized: boolean;
  /** The first call decides; a later one can open the walkthrough, but never close it. */
  initialize(open: boolean): void;
  open(): void;
  close(): void;
  setPracticeStartPlan(
    practiceFeature: OnboardingPracticeFeature | null,
    practiceStartPlan: VoiceStartPlan | null,
  ): void;
}

const NO_PRACTICE: OnboardingPractice = { practiceFeature: null, practiceStartPlan: null };

/** The walkthrough that greets a new user in place of the tabs. */
export const useSignedInOnboardingStore = create<SignedInOnboardingStore>((set, get) => ({
  isOpen: false,
  hasInitialized: false,
  ...NO_PRACTICE,
  initialize(open) {
    if (open || !get().hasInitialized) set({ isOpen: open, hasInitialized: true });
  },
  open: () => set({ isOpen: true, hasInitialized: true }),
  close: () => set({ isOpen: false, hasInitialized: true, ...NO_PRACTICE }),
  setPracticeStartPlan: (practiceFeature, practiceStartPlan) =>
    set({ practiceFeature, practiceStartPlan }),
}));
