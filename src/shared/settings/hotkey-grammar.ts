import type { HotkeySettings } from "./app-config.ts";

export const DEFAULT_BASE_ASSISTANT_HOTKEY = "Ctrl+Meta";
export const DEFAULT_DICTATION_LATCH_KEY = "Space";
export const DEFAULT_COPILOT_LATCH_KEY = "C";

export const HOTKEY_MODIFIERS = ["Ctrl", "Alt", "Shift", "Meta"] as const;

const FUNCTION_KEY = /^F([1-9]|1[0-2])$/;
const SUPPORTED_SPECIAL_KEYS = new Set([
  "Space",
  "Escape",
  "Enter",
  "Tab",
  "Backspace",
  "Delete",
  "Left",
  "Right",
  "Up",
  "Down",
  "Home",
  "End",
  "PageUp",
  "PageDown",
  "PrintScreen",
]);

// These tables are looked up with text from pages and files, so they are maps: a record would
// answer "constructor" too.
const TOKEN_ALIASES = new Map<string, string>([
  ...["control", "ctrl", "controlleft", "controlright", "ctrlleft", "ctrlright"].map(
    (name) => [name, "Ctrl"] as const,
  ),
  ...["option", "alt", "altgr", "altleft", "altright"].map((name) => [name, "Alt"] as const),
  ...["command", "cmd", "super", "meta", "windows", "win", "metaleft", "metaright"].map(
    (name) => [name, "Meta"] as const,
  ),
  ...["shift", "shiftleft", "shiftright"].map((name) => [name, "Shift"] as const),
  ["esc", "Escape"],
  ["return", "Enter"],
  ...[...SUPPORTED_SPECIAL_KEYS].map((token) => [token.toLowerCase(), token] as const),
]);

const PUNCTUATION = new Map([
  ["backquote", "`"],
  ["backslash", "\\"],
  ["intlbackslash", "\\"],
  ["comma", ","],
  ["dot", "."],
  ["equal", "="],
  ["leftbracket", "["],
  ["minus", "-"],
  ["quote", "'"],
  ["rightbracket", "]"],
  ["semicolon", ";"],
  ["slash", "/"],
]);
const PUNCTUATION_CHARACTERS = new Set(PUNCTUATION.values());

/** Codes of keyboard events whose token is not the code itself. */
const CAPTURE_CODE_ALIASES = new Map([
  ["ArrowLeft", "Left"],
  ["ArrowRight", "Right"],
  ["ArrowUp", "Up"],
  ["ArrowDown", "Down"],
  ["Backquote", "`"],
  ["Backslash", "\\"],
  ["Comma", ","],
  ["Period", "."],
  ["Equal", "="],
  ["BracketLeft", "["],
  ["Minus", "-"],
  ["Quote", "'"],
  ["BracketRight", "]"],
  ["Semicolon", ";"],
  ["Slash", "/"],
  // Keeps its side, so that both sides of one modifier can be refused.
  ...["Control", "Alt", "Shift", "Meta"].flatMap((family) =>
    ["Left", "Right"].map((side) => [family + side, family + side] as const),
  ),
]);

/** Shortcuts that editors, browsers and the system need, in canonical form. */
const BLOCKED_COMBINATIONS: ReadonlySet<string> = new Set([
  "Ctrl",
  ..."VCXZYRAFGOSPNTW=-BIUK".split("").map((key) => `Ctrl+${key}`),
  "Ctrl+Backspace",
  "Ctrl+Delete",
  "Ctrl+Shift+T",
  "Ctrl+Home",
  "Ctrl+End",
  "Ctrl+Shift+Home",
  "Ctrl+Shift+End",
  "Shift+F3",
  "Shift+Home",
  "Shift+End",
  "Alt+Tab",
  "Alt+F4",
  "Alt+Left",
  "Alt+Right",
  "Alt+PrintScreen",
  "Ctrl+Alt+Delete",
  "Ctrl+Shift+Escape",
  "PrintScreen",
  "F5",
  "F11",
  "Home",
  "End",
  ...["E", "R", "L", "D", "Tab", "I", "S", "X", "P", "Up", "Down", "Q"].map((key) => `Meta+${key}`),
]);

export type HotkeyField = keyof HotkeySettings;

type HotkeyErrorCode =
  | "invalid_key"
  | "duplicate_side"
  | "duplicate_key"
  | "too_few_keys"
  | "too_many_keys"
  | "missing_modifier"
  | "blocked"
  | "invalid_latch"
  | "in_use";

type HotkeyRefusal = {
  valid: false;
  code: HotkeyErrorCode;
  message: string;
  field?: HotkeyField;
};

type KeysValidationResult = { valid: true; keys: string[]; canonical: string } | HotkeyRefusal;

type HotkeyValidationResult =
  | {
      valid: true;
      settings: HotkeySettings;
      baseKeys: string[];
      effectiveKeys: { dictation: string[]; copilot: string[] };
    }
  | HotkeyRefusal;

const MAX_CHORD_KEYS = 3;

function splitShortcut(value: unknown): string[] {
  if (typeof value !== "string") return [];
  return value
    .split("+")
    .map((piece) => piece.trim())
    .filter((piece) => piece !== "");
}

function isModifier(token: string): boolean {
  return HOTKEY_MODIFIERS.some((modifier) => modifier === token);
}

/** One name for each key, whoever names it; a key that nobody knows keeps its own. */
export function normalizeHotkeyToken(value: unknown): string {
  const name = typeof value === "string" ? value.trim() : "";
  const known = TOKEN_ALIASES.get(name.toLowerCase()) ?? PUNCTUATION.get(name.toLowerCase());
  if (known) return known;
  if (FUNCTION_KEY.test(name.toUpperCase())) return name.toUpperCase();
  return name.charAt(0).toUpperCase() + name.slice(1);
}

function normalizeParts(parts: readonly unknown[]): string[] {
  return [...new Set(parts.map(normalizeHotkeyToken).filter((token) => token !== ""))];
}

export function parseHotkey(value: unknown): string[] {
  return normalizeParts(splitShortcut(value));
}

function canonicalizeParts(parts: readonly unknown[]): string {
  const tokens = normalizeParts(parts);
  return [
    ...HOTKEY_MODIFIERS.filter((modifier) => tokens.includes(modifier)),
    ...tokens.filter((token) => !isModifier(token)),
  ].join("+");
}

export function canonicalHotkey(value: unknown): string {
  return canonicalizeParts(parseHotkey(value));
}

function captureCodeToToken(code: string): string {
  const alias = CAPTURE_CODE_ALIASES.get(code);
  return (
    alias ??
    /^(?:Key([A-Z])|Digit([0-9]))$/.exec(code)?.slice(1).join("") ??
    normalizeHotkeyToken(code)
  );
}

/** Turns the codes of the keys held down into a shortcut text, in the order of the presses. */
export function captureCodesToAccelerator(codes: readonly string[]): string {
  return [...new Set(codes.map(captureCodeToToken).filter((token) => token !== ""))].join("+");
}

function isSupportedToken(token: string): boolean {
  return (
    isModifier(token) ||
    SUPPORTED_SPECIAL_KEYS.has(token) ||
    FUNCTION_KEY.test(token) ||
    /^[A-Z0-9]$/.test(token) ||
    PUNCTUATION_CHARACTERS.has(token)
  );
}

function hasBothSidesOfOneModifier(pieces: readonly string[]): boolean {
  const families = pieces.flatMap((piece) => {
    const family = /^(control|ctrl|meta|super|command|shift|alt|option)(?:left|right)$/i.exec(
      piece,
    );
    return family?.[1] ? [family[1].toLowerCase()] : [];
  });
  return new Set(families).size < families.length;
}

function blockedMessage(canonical: string): string {
  return `This shortcut is not allowed: ${canonical}.`;
}

function validateKeys(
  value: unknown,
  field: HotkeyField,
  minimum: number,
  maximum: number,
): KeysValidationResult {
  const refuse = (code: HotkeyErrorCode, message: string): HotkeyRefusal => ({
    valid: false,
    code,
    message,
    field,
  });
  if (typeof value !== "string" || !value.trim()) {
    return refuse("invalid_key", "Shortcut cannot be empty.");
  }
  const pieces = splitShortcut(value);
  const keys = pieces.map(normalizeHotkeyToken);
  if (!keys.every(isSupportedToken)) {
    return refuse("invalid_key", `Unsupported key in ${value}.`);
  }
  if (hasBothSidesOfOneModifier(pieces)) {
    return refuse(
      "duplicate_side",
      "Shortcut cannot contain both left and right forms of one modifier.",
    );
  }
  if (new Set(keys).size < keys.length) {
    return refuse("duplicate_key", `Shortcut contains a duplicate key: ${value}.`);
  }
  if (keys.length < minimum) {
    return refuse("too_few_keys", `Shortcut must contain at least ${minimum} keys.`);
  }
  if (keys.length > maximum) {
    return refuse("too_many_keys", `Shortcut cannot contain more than ${maximum} keys.`);
  }
  if (!keys.some(isModifier)) {
    return refuse("missing_modifier", "Shortcut must include Ctrl, Alt, Shift, or Win.");
  }
  const canonical = canonicalizeParts(keys);
  if (BLOCKED_COMBINATIONS.has(canonical)) return refuse("blocked", blockedMessage(canonical));
  return { valid: true, keys, canonical };
}

const LATCH_MESSAGE = "Latch key must be one non-modifier key.";

/**
 * A latch such as "Space" is no shortcut by itself, so of the general test only the verdict on the
 * key names counts. A lone modifier that passes it is refused later, with no field.
 */
function refuseLatch(value: unknown, field: HotkeyField): HotkeyRefusal | undefined {
  const verdict = validateKeys(value, field, 1, 1);
  if (verdict.valid || verdict.code === "invalid_key") return verdict.valid ? undefined : verdict;
  const tokens = parseHotkey(value);
  if (tokens.length === 1 && !tokens.some(isModifier)) return undefined;
  return { valid: false, code: "invalid_latch", message: LATCH_MESSAGE, field };
}

function refuseChord(name: string, keys: readonly string[]): HotkeyRefusal | undefined {
  if (keys.length > MAX_CHORD_KEYS) {
    const message = `${name} shortcut cannot contain more than ${MAX_CHORD_KEYS} keys.`;
    return { valid: false, code: "too_many_keys", message };
  }
  const canonical = canonicalizeParts(keys);
  if (!BLOCKED_COMBINATIONS.has(canonical)) return undefined;
  return { valid: false, code: "blocked", message: blockedMessage(canonical) };
}

export function validateHotkeySettings(
  input: {
    [Field in HotkeyField]?: unknown;
  },
): HotkeyValidationResult {
  const base = validateKeys(input.baseAssistantHotkey, "baseAssistantHotkey", 2, MAX_CHORD_KEYS);
  if (!base.valid) return base;
  const refusedLatch =
    refuseLatch(input.dictationLatchKey, "dictationLatchKey") ??
    refuseLatch(input.copilotLatchKey, "copilotLatchKey");
  if (refusedLatch) return refusedLatch;

  const [dictationLatchKey = ""] = parseHotkey(input.dictationLatchKey);
  const [copilotLatchKey = ""] = parseHotkey(input.copilotLatchKey);
  const latches = [dictationLatchKey, copilotLatchKey];
  if (latches.some(isModifier)) {
    return { valid: false, code: "invalid_latch", message: LATCH_MESSAGE };
  }
  if (latches.some((latch) => base.keys.includes(latch))) {
    const message = "Latch key cannot already be part of the base shortcut.";
    return { valid: false, code: "invalid_latch", message };
  }
  if (dictationLatchKey === copilotLatchKey) {
    const message = "Dictation and Copilot must use different latch keys.";
    return { valid: false, code: "in_use", message };
  }
  const effectiveKeys = {
    dictation: [...base.keys, dictationLatchKey],
    copilot: [...base.keys, copilotLatchKey],
  };
  return (
    refuseChord("dictation", effectiveKeys.dictation) ??
    refuseChord("copilot", effectiveKeys.copilot) ?? {
      valid: true,
      settings: { baseAssistantHotkey: base.canonical, dictationLatchKey, copilotLatchKey },
      baseKeys: base.keys,
      effectiveKeys,
    }
  );
}

const SHORTCUT_DISPLAY_NAMES = new Map([
  ...["command", "cmd", "meta", "super", "windows", "win"].map((name) => [name, "Win"] as const),
  ["control", "Ctrl"],
  ["ctrl", "Ctrl"],
  ["option", "Alt"],
  ["alt", "Alt"],
  ["shift", "Shift"],
]);

export function formatShortcutDisplay(value: unknown): string[] {
  return splitShortcut(value).map(
    (piece) => SHORTCUT_DISPLAY_NAMES.get(piece.toLowerCase()) ?? piece,
  );
}

export function formatShortcutDisplayText(value: unknown): string {
  return formatShortcutDisplay(value).join("+");
}
