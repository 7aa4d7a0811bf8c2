import type { HotkeyLatchMode } from "../../shared/native/hotkey-trigger.ts";
import type { HotkeySettings } from "../../shared/settings/app-config.ts";
import {
  DEFAULT_BASE_ASSISTANT_HOTKEY,
  DEFAULT_COPILOT_LATCH_KEY,
  DEFAULT_DICTATION_LATCH_KEY,
  parseHotkey,
} from "../../shared/settings/hotkey-grammar.ts";

export type HotkeyChords = {
  /** As the settings write it; triggers carry it so. */
  baseHotkey: string;
  baseKeys: readonly string[];
  latchKeys: Readonly<Record<HotkeyLatchMode, string>>;
  gestureKeys: ReadonlySet<string>;
};

export function readHotkeyChords(settings: HotkeySettings): HotkeyChords {
  const configured = settings.baseAssistantHotkey.trim();
  // A text without a key name, "+" for example, would make a chord that is always held.
  const baseHotkey =
    parseHotkey(configured).length > 0 ? configured : DEFAULT_BASE_ASSISTANT_HOTKEY;
  const baseKeys = parseHotkey(baseHotkey);
  const latchKeys = {
    dictation: parseHotkey(settings.dictationLatchKey)[0] ?? DEFAULT_DICTATION_LATCH_KEY,
    copilot: parseHotkey(settings.copilotLatchKey)[0] ?? DEFAULT_COPILOT_LATCH_KEY,
  };
  const gestureKeys = new Set([...baseKeys, latchKeys.dictation, latchKeys.copilot]);
  return { baseHotkey, baseKeys, latchKeys, gestureKeys };
}

/**
 * What the listener holds back from other applications. The chord with both latch keys has no
 * gesture, but comes up when the user goes from one latch key to the other.
 */
export function listHotkeyChords(
  { baseKeys, latchKeys, gestureKeys }: HotkeyChords,
  borrowedKeys: readonly string[],
) {
  const withKey = (key: string) => ({ keys: [...new Set([...baseKeys, key])] });
  const chords = [
    { keys: [...baseKeys] },
    withKey(latchKeys.dictation),
    withKey(latchKeys.copilot),
  ];
  if (gestureKeys.size > baseKeys.length + 1) chords.push({ keys: [...gestureKeys] });
  return [...chords, ...borrowedKeys.map(withKey)];
}
