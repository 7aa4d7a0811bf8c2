/*
 * Decides which invitation the Dictation tab shows, from the onboarding record and the state of
 * the personalization prompt. Both choosers may change that state, by counting a visit or making
 * the prompt eligible, so they belong in effects and not in rendering.
 */
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import { parseTimestampMs } from "../history/date-labels.ts";
import {
  getCurrentOnboardingStep,
  getOnboardingCompletedAt,
  getOnboardingStatus,
  isOnboardingCompleted,
} from "../onboarding/onboarding-record.ts";
import {
  countPersonalizationHomeVisit,
  expirePersonalizationPromptSnooze,
  getPersonalizationPromptState,
  makePersonalizationPromptEligible,
} from "../onboarding/personalization-prompt.ts";

export type HomeBanner = "continue-onboarding" | "personalize";

const VISITS_BEFORE_PROMPT = 2;

const choosePrompt = (): HomeBanner | null =>
  expirePersonalizationPromptSnooze() === "personalization_eligible" ? "personalize" : null;

/** What greets the user on the Dictation tab. Counts the visit. */
export function chooseBannerForVisit(): HomeBanner | null {
  if (getOnboardingStatus() === "paused" && getCurrentOnboardingStep()) {
    return "continue-onboarding";
  }
  if (!isOnboardingCompleted()) return null;
  // Counted only after the checks above, so visits during unfinished onboarding do not bring the
  // prompt closer.
  const visits = countPersonalizationHomeVisit();
  const isNew = expirePersonalizationPromptSnooze() === "personalization_not_shown";
  // With a count of 1 the state stays and no banner comes. With 2 it becomes eligible, and
  // choosePrompt reads it afresh, so the banner shows on that same visit.
  if (isNew && visits >= VISITS_BEFORE_PROMPT) makePersonalizationPromptEligible();
  return choosePrompt();
}

const PERSONAL_MODES: readonly string[] = ["dictation", "copilot"];

function isFirstSuccess({ mode, status, finalText, errorMessage, startedAt }: HistoryListItem) {
  // Zero or less rules out any success, since otherwise every old request would seem to come after
  // onboarding.
  const completedAtMs = getOnboardingCompletedAt();
  return (
    completedAtMs > 0 &&
    parseTimestampMs(startedAt) >= completedAtMs &&
    PERSONAL_MODES.includes(mode) &&
    status !== "error" &&
    !errorMessage &&
    !!finalText?.trim()
  );
}

/** Whoever has just seen it work is ready to make it their own. */
export function chooseBannerAfterRequest(newest: HistoryListItem): HomeBanner | null {
  if (!isOnboardingCompleted()) return null;
  if (isFirstSuccess(newest) && getPersonalizationPromptState() === "personalization_not_shown") {
    makePersonalizationPromptEligible();
  }
  return choosePrompt();
}
