/*
 * Tests the walkthrough's record and the personalization prompt together, against a Map in place
 * of localStorage that is fresh for each test. The first test follows the steps to completion, the
 * second feeds in damaged entries and takes the storage away, and the third moves through the
 * prompt's snoozes with made-up times.
 */
import { beforeEach, expect, it, vi } from "vitest";
import * as walkthrough from "./onboarding-record.ts";
import * as prompt from "./personalization-prompt.ts";

const DAY_MS = 86_400_000;
let stored: Map<string, string>;

beforeEach(() => {
  stored = new Map();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  });
});

it("leads through the steps, resumes at the first undone one, and is done for good", () => {
  expect(walkthrough.getCurrentOnboardingStep()).toBe("intro");
  walkthrough.startFirstTimeOnboarding();
  walkthrough.markOnboardingStepDone("dictation");
  // Without a stored step the next read falls back on the progress, where dictation is ticked and
  // copilot is the first one left.
  walkthrough.setCurrentOnboardingStep(null);
  expect(walkthrough.getCurrentOnboardingStep()).toBe("copilot");
  walkthrough.markOnboardingCompleted(5000);
  expect(walkthrough.getCurrentOnboardingStep()).toBeNull();
  expect(walkthrough.getOnboardingStatus()).toBe("completed");
  expect(walkthrough.getOnboardingCompletedAt()).toBe(5000);
});

it("reads damaged entries as if they weren't there", () => {
  // The flag is the string "true" and not a boolean, so it must not count as done.
  stored.set("tovrin.signedInOnboarding.progress", '{"dictation":"true"}');
  stored.set("tovrin.signedInOnboarding.currentStep", "nowhere");
  stored.set("tovrin.personalizationPrompt.dismissCount", "many");
  expect(walkthrough.getCurrentOnboardingStep()).toBe("intro");
  prompt.snoozePersonalizationPrompt(0);
  expect(stored.get("tovrin.personalizationPrompt.dismissCount")).toBe("1");
  // With no storage at all a read gives null, and the write below must not throw.
  vi.stubGlobal("localStorage", undefined);
  expect(walkthrough.getOnboardingStatus()).toBeNull();
  walkthrough.setOnboardingStatus("paused");
});

it("asks again after three days, then after seven, and never once all pages were saved", () => {
  walkthrough.markOnboardingCompleted();
  expect(prompt.makePersonalizationPromptEligible()).toBe("personalization_eligible");
  for (const days of [3, 7, 7]) {
    prompt.snoozePersonalizationPrompt(DAY_MS);
    // Snoozed at day 1 for three days, the prompt comes back at day 4: still put off one
    // millisecond earlier, eligible exactly on time.
    const end = (days + 1) * DAY_MS;
    expect(prompt.expirePersonalizationPromptSnooze(end - 1)).toBe("personalization_snoozed");
    expect(prompt.expirePersonalizationPromptSnooze(end)).toBe("personalization_eligible");
  }
  prompt.PERSONALIZATION_SETTINGS_PAGES.forEach(prompt.markPersonalizationPageVisited);
  prompt.markPersonalizationPromptCompleted();
  // Finishing the walkthrough a second time must not reopen a completed prompt.
  walkthrough.markOnboardingCompleted();
  expect(prompt.makePersonalizationPromptEligible()).toBe("personalization_completed");
});
