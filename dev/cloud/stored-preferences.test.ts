import { expect, it } from "vitest";
import { getSharedPreferencesFromConfig } from "../../src/shared/settings/shared-preferences.ts";
import { simplemerge } from "../../src/shared/settings/simplemerge.ts";
import {
  DEFAULT_CLOUD_SHARED_PREFERENCES,
  parseCloudSharedPreferences,
} from "./stored-preferences.ts";

const long = (length: number) => `${"x ".repeat(length)}`;

it("takes whatever the settings normaliser makes of the wildest settings", () => {
  const shared = getSharedPreferencesFromConfig({
    output: { paste: "no", clipboard: false },
    userContext: { background: long(3000), writingStyle: 5 },
    cleanupRules: {
      replace: Array.from({ length: 200 }, () => ({
        pattern: long(400),
        replace: long(400),
        flags: long(9),
        preserveCase: true,
      })),
      vocabularyHints: Array.from({ length: 90 }, () => long(130)),
      otherInstructions: long(3000),
    },
    modes: { transcription: { transcription: { language: "auto", languageHints: ["fr", "xx"] } } },
  });
  const parsed = parseCloudSharedPreferences(shared);
  expect(parsed.modes.transcription).toEqual(shared.modes.transcription);
  expect(parsed.cleanupRules.replace).toHaveLength(120);
});

it.each([
  [{ output: { sound: true } }, "preferences.output must be a record of only paste, clipboard."],
  [{ output: { paste: 1 } }, "preferences.output.paste must be true or false."],
  [
    { cleanupRules: { vocabularyHints: ["a", " "] } },
    "preferences.cleanupRules.vocabularyHints[1] must be a text of 1 to 120 characters.",
  ],
  [
    { modes: { translation: { targetLanguages: ["fr", "fr"] } } },
    "Translation target languages must be unique.",
  ],
])("refuses %j", (patch: unknown, message) => {
  const preferences = simplemerge(DEFAULT_CLOUD_SHARED_PREFERENCES as unknown, patch);
  expect(() => parseCloudSharedPreferences(preferences)).toThrow(new Error(message));
});
