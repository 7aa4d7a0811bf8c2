import { describe, expect, it } from "vitest";
import { DEFAULT_CONFIG } from "./config-defaults.ts";
import { getApplicationName, normalizeConfig } from "./config-normalize.ts";
import {
  applySharedPreferencesToConfig,
  getSharedPreferencesFromConfig,
} from "./shared-preferences.ts";
import { simplemerge } from "./simplemerge.ts";

function load(partial: unknown) {
  return normalizeConfig(simplemerge(DEFAULT_CONFIG, partial));
}

describe("settings normaliser", () => {
  it("leaves the defaults as they are", () => {
    expect(load({})).toStrictEqual(DEFAULT_CONFIG);
    expect(JSON.stringify(load({}))).toBe(JSON.stringify(DEFAULT_CONFIG));
  });

  it.each([
    ["window", "width", "800", 800],
    ["window", "width", null, 600],
    ["window", "width", [], 960],
    ["window", "width", 10_000, 3840],
    ["privacy", "historyRetentionDays", "7", 7],
    ["privacy", "historyRetentionDays", 14, 90],
    ["privacy", "historyRetentionDays", null, 0],
    ["privacy", "historyRetentionDays", [], 90],
    ["overlay", "opacity", 0, 0.1],
    ["overlay", "opacity", 0.55, 0.55],
    ["overlay", "opacity", [], 1],
    ["overlay", "size", { width: 156, height: 20 }, { width: 156, height: 56 }],
    ["overlay", "size", { width: 500, height: 500 }, { width: 218, height: 78 }],
    ["overlay", "idleQuickLineSnoozedUntilMs", "12.6", 13],
    ["overlay", "idleQuickLineSnoozedUntilMs", [7], 0],
    ["microphone", "inputDeviceId", " mic ", "mic"],
  ])("reads app.%s.%s %j as %j", (section, key, stored, expected) => {
    const { app } = load({ app: { [section]: { [key]: stored } } });
    expect(app).toMatchObject({ [section]: { [key]: expected } });
  });

  it("keeps hints only beside automatic language detection", () => {
    const language = (transcription: unknown) =>
      load({ modes: { transcription: { transcription } } }).modes.transcription.transcription;
    expect(language({ language: "AUTO ", languageHints: ["fr", "FR", "auto", "xx"] })).toEqual({
      language: "auto",
      languageHints: ["fr"],
    });
    expect(language({ language: "fr", languageHints: ["de"] })).toEqual({
      language: "fr",
      languageHints: [],
    });
    expect(language({ language: "constructor" }).language).toBe("en");
  });

  it("drops what earlier versions stored and keeps what it does not know", () => {
    const config = load({
      later: { a: 1 },
      localWhisper: {},
      localWhisperPromptContext: "",
      app: { recordingHotkeyMode: "hold", later: 2 },
      routing: { llm: "x" },
      modes: { translation: {}, dictation: { a: 1 } },
    });
    expect(config).toStrictEqual({
      ...DEFAULT_CONFIG,
      app: { ...DEFAULT_CONFIG.app, later: 2 },
      later: { a: 1 },
    });
  });

  it("cleans replace rules without leaving an undefined field", () => {
    const { cleanupRules } = load({
      cleanupRules: {
        replace: [
          { pattern: " a ", replace: " b ", flags: " ", preserveCase: "yes" },
          { pattern: " " },
          // What "Whole word" once made of a blank rule: it would match at both ends of every word.
          { pattern: "\\b \\b", replace: "x" },
          null,
          { pattern: "\\bcat|dog\\b", replace: "pet" },
          { pattern: "c", replace: 4, flags: "abcdefghij", preserveCase: true },
        ],
        fillerWords: [],
        vocabularyHints: Array.from({ length: 60 }, () => "same"),
      },
    });
    expect(cleanupRules.replace).toStrictEqual([
      { pattern: "a", replace: " b ", flags: "g" },
      { pattern: "\\b(?:cat|dog)\\b", replace: "pet", flags: "g" },
      { pattern: "c", replace: "", flags: "abcdefgh", preserveCase: true },
    ]);
    expect(cleanupRules.fillerWords).toEqual(DEFAULT_CONFIG.cleanupRules.fillerWords);
    expect(cleanupRules.vocabularyHints).toHaveLength(50);
  });

  it("refuses only a cleanup model that it does not have", () => {
    expect(load({ localCleanup: { model: " tovrin-cleanup " } }).localCleanup.model).toBe(
      "tovrin-cleanup",
    );
    for (const model of ["TOVRIN-CLEANUP", "  ", 0]) {
      expect(() => load({ localCleanup: { model } })).toThrow("Unsupported offline cleanup model.");
    }
  });

  it("never hands the shell a name that is not a text", () => {
    const names = [{ a: 1 }, 7, " ", "Mine"].map((name) => {
      const config = load({ app: { name } });
      expect(config.app.name).toEqual(name);
      return getApplicationName(config);
    });
    expect(names).toEqual(["Tovrin", "Tovrin", "Tovrin", "Mine"]);
  });
});

describe("shared preferences", () => {
  it("replace the shared part of the settings, lists whole, and nothing else", () => {
    const mine = load({
      app: { privacy: { persistAudio: false } },
      cleanupRules: { vocabularyHints: ["a", "b"] },
      routing: { meeting: { mode: "local" } },
      modes: { transcription: { improveWriting: { startMode: "raw" } } },
    });
    const reset = applySharedPreferencesToConfig(
      mine,
      getSharedPreferencesFromConfig(DEFAULT_CONFIG),
    );
    expect(getSharedPreferencesFromConfig(reset)).toStrictEqual(
      getSharedPreferencesFromConfig(DEFAULT_CONFIG),
    );
    expect({ ...reset, cleanupRules: mine.cleanupRules }).toStrictEqual(mine);
  });
});

describe("simplemerge", () => {
  it("builds a new tree in which null and whole lists win and nothing is undefined", () => {
    const base = { a: { x: 1, y: [1, 2, 3] }, b: true, c: { keep: 1 } };
    const override: unknown = { c: undefined, b: null, a: { y: [9], z: { n: undefined } } };
    const merged = simplemerge(base as unknown, override);
    expect(merged).toStrictEqual({ a: { x: 1, y: [9], z: {} }, b: null, c: { keep: 1 } });
    expect(JSON.stringify(merged)).toBe('{"a":{"x":1,"y":[9],"z":{}},"b":null,"c":{"keep":1}}');
    expect(base.a).toEqual({ x: 1, y: [1, 2, 3] });
  });

  it("does not let an own __proto__ key into the settings", () => {
    const hostile: unknown = JSON.parse(
      '{"app":{"__proto__":{"evil":1}},"l":[{"__proto__":{"evil":1}}]}',
    );
    const merged = simplemerge({}, hostile) as { app: object; l: object[] };
    for (const record of [merged.app, merged.l[0]]) {
      expect(record).not.toHaveProperty("evil");
      expect(Object.getOwnPropertyNames(record)).toEqual([]);
    }
  });
});
