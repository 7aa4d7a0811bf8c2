import { describe, expect, it } from "vitest";
import {
  captureCodesToAccelerator,
  formatShortcutDisplayText,
  validateHotkeySettings,
} from "./hotkey-grammar.ts";

const BLOCKED = `
  Ctrl Ctrl+V Ctrl+C Ctrl+X Ctrl+Z Ctrl+Y Ctrl+R Ctrl+A Ctrl+F Ctrl+G Ctrl+O Ctrl+S Ctrl+P Ctrl+N
  Ctrl+T Ctrl+W Ctrl+= Ctrl+- Ctrl+B Ctrl+I Ctrl+U Ctrl+K
  Ctrl+Backspace Ctrl+Delete Ctrl+Shift+T Ctrl+Home Ctrl+End Ctrl+Shift+Home Ctrl+Shift+End
  Shift+F3 Shift+Home Shift+End
  Alt+Tab Alt+F4 Alt+Left Alt+Right Alt+PrintScreen
  Ctrl+Alt+Delete Ctrl+Shift+Escape
  PrintScreen F5 F11 Home End
  Meta+E Meta+R Meta+L Meta+D Meta+Tab Meta+I Meta+S Meta+X Meta+P Meta+Up Meta+Down Meta+Q
`
  .trim()
  .split(/\s+/);

function validate(base: unknown, dictation: unknown = "Space", copilot: unknown = "C") {
  return validateHotkeySettings({
    baseAssistantHotkey: base,
    dictationLatchKey: dictation,
    copilotLatchKey: copilot,
  });
}

const onBase = { valid: false, field: "baseAssistantHotkey" };

describe("hotkey settings", () => {
  it.each(BLOCKED)("refuses %s as base", (shortcut) => {
    const keys = shortcut.split("+");
    const expected =
      keys.length === 1
        ? { code: "too_few_keys", message: "Shortcut must contain at least 2 keys." }
        : { code: "blocked", message: `This shortcut is not allowed: ${shortcut}.` };
    expect(validate(shortcut)).toEqual({ ...onBase, ...expected });
    // Another order and case of the same keys is the same shortcut.
    expect(validate(keys.reverse().join(" + ").toLowerCase())).toMatchObject({
      code: expected.code,
      message: expected.message,
    });
  });

  const sides = "Shortcut cannot contain both left and right forms of one modifier.";
  const latch = "Latch key must be one non-modifier key.";
  const inBase = "Latch key cannot already be part of the base shortcut.";
  it.each([
    [["  "], "invalid_key", "Shortcut cannot be empty.", "baseAssistantHotkey"],
    [["Ctrl+numpad1"], "invalid_key", "Unsupported key in Ctrl+numpad1.", "baseAssistantHotkey"],
    [
      ["Ctrl+constructor"],
      "invalid_key",
      "Unsupported key in Ctrl+constructor.",
      "baseAssistantHotkey",
    ],
    [["ShiftLeft+ShiftRight"], "duplicate_side", sides, "baseAssistantHotkey"],
    [
      ["Ctrl+control"],
      "duplicate_key",
      "Shortcut contains a duplicate key: Ctrl+control.",
      "baseAssistantHotkey",
    ],
    [
      ["Ctrl+Alt+Shift+K"],
      "too_many_keys",
      "Shortcut cannot contain more than 3 keys.",
      "baseAssistantHotkey",
    ],
    [
      ["A+B"],
      "missing_modifier",
      "Shortcut must include Ctrl, Alt, Shift, or Win.",
      "baseAssistantHotkey",
    ],
    [["Ctrl+Meta", ""], "invalid_key", "Shortcut cannot be empty.", "dictationLatchKey"],
    [["Ctrl+Meta", "Space", "F13"], "invalid_key", "Unsupported key in F13.", "copilotLatchKey"],
    [["Ctrl+Meta", "Ctrl"], "invalid_latch", latch, "dictationLatchKey"],
    [["Ctrl+Meta", "Space", "A+B"], "invalid_latch", latch, "copilotLatchKey"],
    [["Ctrl+Meta", "Shift"], "invalid_latch", latch, undefined],
    [["Ctrl+Space", "Space"], "invalid_latch", inBase, undefined],
    [
      ["Ctrl+Meta", "comma", ","],
      "in_use",
      "Dictation and Copilot must use different latch keys.",
      undefined,
    ],
    [
      ["Ctrl+Alt+Meta"],
      "too_many_keys",
      "dictation shortcut cannot contain more than 3 keys.",
      undefined,
    ],
    [
      ["Ctrl+Shift", "Space", "T"],
      "blocked",
      "This shortcut is not allowed: Ctrl+Shift+T.",
      undefined,
    ],
  ] as const)("refuses %j with %s", ([base, dictation, copilot], code, message, field) => {
    // toStrictEqual: a field that exists but is undefined would lose the whole reply.
    expect(validate(base, dictation, copilot)).toStrictEqual(
      field ? { valid: false, code, message, field } : { valid: false, code, message },
    );
  });

  it("stores the canonical form and keeps the written order for the chords", () => {
    expect(validate("win+ctrl", "space+space", "c")).toEqual({
      valid: true,
      settings: {
        baseAssistantHotkey: "Ctrl+Meta",
        dictationLatchKey: "Space",
        copilotLatchKey: "C",
      },
      baseKeys: ["Meta", "Ctrl"],
      effectiveKeys: { dictation: ["Meta", "Ctrl", "Space"], copilot: ["Meta", "Ctrl", "C"] },
    });
  });

  it.each([
    [["AltLeft", "ControlLeft"], "AltLeft+ControlLeft", "Ctrl+Alt"],
    [["ShiftRight", "Digit7"], "ShiftRight+7", "Shift+7"],
    [["MetaLeft", "ArrowLeft"], "MetaLeft+Left", "Meta+Left"],
    [["ControlLeft", "IntlBackslash", "ControlLeft"], "ControlLeft+\\", "Ctrl+\\"],
  ])("turns the recorded keys %j into %s", (codes, text, stored) => {
    expect(captureCodesToAccelerator(codes)).toBe(text);
    expect(validate(text)).toMatchObject({ settings: { baseAssistantHotkey: stored } });
  });

  it("shows names that people know", () => {
    expect(formatShortcutDisplayText("control + Meta+toString")).toBe("Ctrl+Win+toString");
  });
});
