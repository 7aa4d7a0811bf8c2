import type { HotkeySettings } from "../../../src/shared/settings/app-config.ts";
import {
  canonicalHotkey,
  DEFAULT_BASE_ASSISTANT_HOTKEY,
  DEFAULT_COPILOT_LATCH_KEY,
  DEFAULT_DICTATION_LATCH_KEY,
  HOTKEY_MODIFIERS,
  parseHotkey,
} from "../../../src/shared/settings/hotkey-grammar.ts";

export interface DerivedHotkeys extends HotkeySettings {
  dictationLatchHotkey: string;
  copilotLatchHotkey: string;
}

const isModifier = (key: string) => (HOTKEY_MODIFIERS as readonly string[]).includes(key);

function resolveLatchKey(value: string, fallback: string): string {
  return parseHotkey(value).find((key) => !isModifier(key)) ?? fallback;
}

/** Every shortcut has one: what is missing gets its default. */
export function deriveHotkeySettings(given: HotkeySettings): HotkeySettings {
  return {
    baseAssistantHotkey:
      canonicalHotkey(given.baseAssistantHotkey) || DEFAULT_BASE_ASSISTANT_HOTKEY,
    dictationLatchKey: resolveLatchKey(given.dictationLatchKey, DEFAULT_DICTATION_LATCH_KEY),
    copilotLatchKey: resolveLatchKey(given.copilotLatchKey, DEFAULT_COPILOT_LATCH_KEY),
  };
}

/** The shortcuts as people press them. */
export function deriveHotkeys(given: HotkeySettings): DerivedHotkeys {
  const settings = deriveHotkeySettings(given);
  const { baseAssistantHotkey: base, dictationLatchKey, copilotLatchKey } = settings;
  return {
    ...settings,
    dictationLatchHotkey: `${base}+${dictationLatchKey}`,
    copilotLatchHotkey: `${base}+${copilotLatchKey}`,
  };
}
