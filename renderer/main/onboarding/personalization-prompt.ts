/*
 * Decides when the banner may be shown, as a small state machine kept in page storage. Finishing
 * the walkthrough normally sets it to not shown, makePersonalizationPromptEligible moves it on to
 * eligible, and a snooze puts it off until a stored time. No timer runs here: a snooze ends when
 * expirePersonalizationPromptSnooze is called after its time, directly or through
 * makePersonalizationPromptEligible.
 */
import {
  readChoice,
  readCount,
  readFlags,
  tickOff,
  writePageStorage,
} from "../state/page-storage.ts";

// The banner that invites to three settings pages, some time after the walkthrough.

export const PERSONALIZATION_SETTINGS_PAGES = ["user-context", "text-cleanup", "output"] as const;
type PersonalizationSettingsPage = (typeof PERSONALIZATION_SETTINGS_PAGES)[number];
type PersonalizationSettingsProgress = Record<PersonalizationSettingsPage, boolean>;

const STATES = [
  "personalization_not_shown",
  "personalization_eligible",
  "personalization_snoozed",
  "personalization_completed",
  "personalization_dismissed",
] as const;
type PersonalizationPromptState = (typeof STATES)[number];

const DAY_MS = 24 * 60 * 60 * 1000;
const PERSONALIZATION_SNOOZE_DURATIONS_MS = { first: 3 * DAY_MS, later: 7 * DAY_MS };

const KEYS = {
  state: "tovrin.personalizationPrompt.state",
  snoozeUntil: "tovrin.personalizationPrompt.snoozeUntil",
  dismissCount: "tovrin.personalizationPrompt.dismissCount",
  homeVisits: "tovrin.personalizationPrompt.homeVisits",
  pages: "tovrin.personalizationSettings.progress",
};

const setState = (state: PersonalizationPromptState) => writePageStorage(KEYS.state, state);

/**
 * A missing or unknown stored value reads as not shown.
 */
export const getPersonalizationPromptState = (): PersonalizationPromptState =>
  readChoice(KEYS.state, STATES) ?? "personalization_not_shown";

/**
 * A stored dismissal is treated like a snooze, so it too ends once snoozeUntil is reached.
 */
const isPutOff = (state: PersonalizationPromptState) =>
  state === "personalization_snoozed" || state === "personalization_dismissed";

export function expirePersonalizationPromptSnooze(nowMs = Date.now()): PersonalizationPromptState {
  const state = getPersonalizationPromptState();
  // An end equal to nowMs counts as reached. A missing end reads as 0, so the prompt comes back at
  // once.
  if (!isPutOff(state) || readCount(KEYS.snoozeUntil) > nowMs) return state;
  setState("personalization_eligible");
  writePageStorage(KEYS.snoozeUntil, null);
  return "personalization_eligible";
}

/**
 * Expires an old snooze first, so a prompt whose time has come turns eligible in the same call. A
 * completed one, or one still put off, is left as it is.
 */
export function makePersonalizationPromptEligible(): PersonalizationPromptState {
  const state = expirePersonalizationPromptSnooze();
  if (state === "personalization_completed" || isPutOff(state)) return state;
  setState("personalization_eligible");
  return "personalization_eligible";
}

export function snoozePersonalizationPrompt(nowMs = Date.now()): void {
  // The count includes this snooze: 1 puts the prompt off for 3 days, 2 and above for 7. A damaged
  // count reads as 0, so the next snooze is a short one again.
  const count = readCount(KEYS.dismissCount) + 1;
  const { first, later } = PERSONALIZATION_SNOOZE_DURATIONS_MS;
  writePageStorage(KEYS.dismissCount, String(count));
  writePageStorage(KEYS.snoozeUntil, String(nowMs + (count === 1 ? first : later)));
  setState("personalization_snoozed");
}

export function markPersonalizationPromptCompleted(): void {
  setState("personalization_completed");
  writePageStorage(KEYS.snoozeUntil, null);
}

/** Visits of the Dictation tab since the walkthrough was completed. */
export function countPersonalizationHomeVisit(): number {
  const visits = readCount(KEYS.homeVisits) + 1;
  writePageStorage(KEYS.homeVisits, String(visits));
  return visits;
}

const getPersonalizationSettingsProgress = (): PersonalizationSettingsProgress =>
  readFlags(KEYS.pages, PERSONALIZATION_SETTINGS_PAGES);

export const markPersonalizationPageVisited = (
  page: PersonalizationSettingsPage,
): PersonalizationSettingsProgress => tickOff(KEYS.pages, PERSONALIZATION_SETTINGS_PAGES, page);

export function areAllPersonalizationPagesVisited(): boolean {
  // An empty record would pass this test, so it relies on readFlags giving an entry for each page,
  // false where nothing is ticked.
  return Object.values(getPersonalizationSettingsProgress()).every(Boolean);
}

export function getFirstUnvisitedPersonalizationPage(): PersonalizationSettingsPage {
  const progress = getPersonalizationSettingsProgress();
  // With no page left to visit it falls back on user-context, so the caller gets a page to open in
  // any case.
  return PERSONALIZATION_SETTINGS_PAGES.find((page) => !progress[page]) ?? "user-context";
}

/** The prompt's time begins when the walkthrough ends; whoever has done it all is never asked. */
export function beginPersonalizationAfterOnboarding(): void {
  // The dismiss count isn't reset along with these two, so someone who snoozed before a replay
  // gets seven days the next time.
  writePageStorage(KEYS.snoozeUntil, null);
  writePageStorage(KEYS.homeVisits, "0");
  // Visited pages count even if they were opened before the walkthrough ended. Otherwise a
  // completed prompt stays completed, and any other state, a running snooze included, goes back to
  // not shown.
  if (areAllPersonalizationPagesVisited()) setState("personalization_completed");
  else if (getPersonalizationPromptState() !== "personalization_completed") {
    setState("personalization_not_shown");
  }
}
