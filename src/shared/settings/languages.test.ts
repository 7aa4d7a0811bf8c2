import { expect, it } from "vitest";
import { resolveTranscriptionLanguageSelection } from "./languages.ts";

it.each([
  ["hinglish", ["fr"], ["fr"], ["en", "hi"], true, "", "auto"],
  [
    "AUTO ",
    ["hinglish", "en", "fr", "fr", "xx"],
    ["hinglish", "en", "fr"],
    ["en", "hi", "fr"],
    true,
    "",
    "auto",
  ],
  ["auto", undefined, [], [], true, "", "auto"],
  ["de", [], [], ["de"], false, "de", "de-DE"],
  ["constructor", [], [], ["en"], false, "en", "en-US"],
])(
  "resolves %s with hints %j",
  (value, hints, languageHints, expectedLanguages, automatic, provider, local) => {
    expect(resolveTranscriptionLanguageSelection(value, hints)).toMatchObject({
      languageHints,
      expectedLanguages,
      usesAutomaticDetection: automatic,
      providerLanguage: provider,
      nemotronLanguage: local,
    });
  },
);
