/*
 * Keeps the walkthrough's state in page storage and works out from it which step to show. The
 * module holds no copy of its own: its getters go back to storage on each call. An explicitly
 * stored step wins, otherwise the ticked steps decide. Completing the walkthrough also hands over
 * to the personalization prompt.
 */
import {
  readChoice,
  readCount,
  readFlags,
  readPageStorage,
  tickOff,
  writePageStorage,
} from "../state/page-storage.ts";
import { beginPersonalizationAfterOnboarding } from "./personalization-prompt.ts";

// How far the user got in the walkthrough. One record serves every account on this installation.

export const ONBOARDING_STEPS = ["intro", "dictation", "copilot", "personalization"] as const;
export type OnboardingStep = (typeof ONBOARDING_STEPS)[number];
/**
 * The intro has nothing to tick off, so progress leaves it out. The order here decides which
 * undone step comes first.
 */
const STEPS_TO_DO = ["dictation", "copilot", "personalization"] as const;
type StepToDo = (typeof STEPS_TO_DO)[number];
export type OnboardingProgress = Record<StepToDo, boolean>;

const STATUSES = ["paused", "dismissed", "completed"] as const;
type OnboardingStatus = (typeof STATUSES)[number];
const FLOW_KINDS = ["first-time", "replay"] as const;

const KEYS = {
  status: "tovrin.signedInOnboarding.status",
  progress: "tovrin.signedInOnboarding.progress",
  currentStep: "tovrin.signedInOnboarding.currentStep",
  flowKind: "tovrin.signedInOnboarding.flowKind",
  completed: "tovrin.signedInOnboarding.completed",
  completedAt: "tovrin.signedInOnboarding.completedAt",
};

export const getOnboardingStatus = (): OnboardingStatus | null => readChoice(KEYS.status, STATUSES);
export const setOnboardingStatus = (status: OnboardingStatus | null): void =>
  writePageStorage(KEYS.status, status);

export const getOnboardingProgress = (): OnboardingProgress =>
  readFlags(KEYS.progress, STEPS_TO_DO);
export const isOnboardingCompleted = (): boolean => readPageStorage(KEYS.completed) === "true";
/** Milliseconds since the epoch; 0 when it never was. */
export const getOnboardingCompletedAt = (): number => readCount(KEYS.completedAt);

/** The stored step, else the first that is still to do; none when the walkthrough is done. */
export function getCurrentOnboardingStep(): OnboardingStep | null {
  // A stored value that isn't a known step counts as none and falls through to the progress.
  const stored = readChoice(KEYS.currentStep, ONBOARDING_STEPS);
  if (stored) return stored;
  const progress = getOnboardingProgress();
  const next = STEPS_TO_DO.find((step) => !progress[step]) ?? null;
  const flowKind = readChoice(KEYS.flowKind, FLOW_KINDS);
  // The flow kind decides when there is one; without it, a walkthrough that was never completed
  // counts as new. A replay with nothing ticked therefore begins at dictation and not at the
  // intro.
  const beginsAnew = flowKind ? flowKind === "first-time" : !isOnboardingCompleted();
  return beginsAnew && next === "dictation" ? "intro" : next;
}

export const setCurrentOnboardingStep = (step: OnboardingStep | null): void =>
  writePageStorage(KEYS.currentStep, step);

export function getNextOnboardingStep(step: OnboardingStep): OnboardingStep | null {
  // For personalization the index is 3 + 1 = 4, past the end, so the result is null.
  return ONBOARDING_STEPS[ONBOARDING_STEPS.indexOf(step) + 1] ?? null;
}

export function markOnboardingStepDone(step: OnboardingStep): OnboardingProgress {
  return step === "intro" ? getOnboardingProgress() : tickOff(KEYS.progress, STEPS_TO_DO, step);
}

/**
 * Leaves the completed flag and its time alone, so an earlier completion stays on record. The flow
 * kind written here makes the intro come first even then.
 */
export function startFirstTimeOnboarding(): void {
  writePageStorage(KEYS.flowKind, "first-time");
  setOnboardingStatus(null);
  writePageStorage(KEYS.progress, null);
  setCurrentOnboardingStep("intro");
}

/**
 * Ticks the steps itself, so skipped ones count as done too. The current step has to be cleared,
 * because getCurrentOnboardingStep would otherwise go on returning it instead of null.
 */
export function markOnboardingCompleted(nowMs = Date.now()): void {
  setOnboardingStatus("completed");
  for (const step of STEPS_TO_DO) markOnboardingStepDone(step);
  setCurrentOnboardingStep(null);
  writePageStorage(KEYS.flowKind, null);
  writePageStorage(KEYS.completed, "true");
  writePageStorage(KEYS.completedAt, String(nowMs));
  beginPersonalizationAfterOnboarding();
}
