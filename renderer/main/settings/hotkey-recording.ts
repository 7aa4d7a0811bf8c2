import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import {
  captureCodesToAccelerator,
  type HotkeyField,
  validateHotkeySettings,
} from "../../../src/shared/settings/hotkey-grammar.ts";
import { settingsDraftController } from "./settings-draft-controller.ts";
import { type HotkeyRecordingTarget, NO_STATUS, useSettingsUiStore } from "./settings-ui-store.ts";

const FIELD_OF_TARGET: Record<NonNullable<HotkeyRecordingTarget>, HotkeyField> = {
  baseAssistant: "baseAssistantHotkey",
  dictationLatch: "dictationLatchKey",
  copilotLatch: "copilotLatchKey",
};
const NOT_READY_MESSAGE = "The hotkey listener is not ready for capture.";

const getTarget = () => useSettingsUiStore.getState().hotkeyRecordingTarget;
const setTarget = (hotkeyRecordingTarget: HotkeyRecordingTarget) =>
  useSettingsUiStore.setState({ hotkeyRecordingTarget });
const showError = (shortcut: NonNullable<HotkeyRecordingTarget>, message: string) =>
  settingsDraftController.setStatus("hotkeys", { message, isError: true, shortcut });

/** While it is on, a shortcut that is pressed starts no recording. */
async function startCapture(target: NonNullable<HotkeyRecordingTarget>): Promise<void> {
  let refusal = "";
  try {
    const answer = await bridge().setHotkeysCaptureMode(true);
    if (!answer.success) refusal = answer.error || NOT_READY_MESSAGE;
  } catch (error) {
    refusal = errorMessage(error) || NOT_READY_MESSAGE;
  }
  // Another field may be recorded by now: this answer is not about that one.
  if (!refusal || getTarget() !== target) return;
  showError(target, refusal);
  setTarget(null);
}

/** Records one shortcut; asked for the one that is being recorded, it stops. */
export function toggleHotkeyRecording(target: NonNullable<HotkeyRecordingTarget>): void {
  const next = getTarget() === target ? null : target;
  settingsDraftController.setStatus("hotkeys", NO_STATUS);
  setTarget(next);
  if (next) startCapture(next);
}

export const stopHotkeyRecording = (): void => setTarget(null);

function acceptChord(target: NonNullable<HotkeyRecordingTarget>, codes: readonly string[]): void {
  const shortcut = captureCodesToAccelerator(codes);
  if (!shortcut) return;
  const { hotkeysSettings } = useSettingsUiStore.getState();
  const result = validateHotkeySettings({
    ...hotkeysSettings,
    [FIELD_OF_TARGET[target]]: shortcut,
  });
  if (result.valid) settingsDraftController.updateDraft("hotkeys", result.settings);
  else showError(target, result.message);
  setTarget(null);
}

const MODIFIERS = ["Control", "Alt", "Shift", "Meta"];

/** Reads the keys for as long as a shortcut is recorded, before any control of the page sees them. */
export function readKeysFor(target: NonNullable<HotkeyRecordingTarget>): () => void {
  const held = new Set<string>();
  const keyOf = (event: KeyboardEvent) => event.code || event.key;
  const swallow = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    swallow(event);
    if (event.repeat) return;
    if (event.code === "Escape" && held.size === 0) {
      stopHotkeyRecording();
      return;
    }
    held.add(keyOf(event));
    // With Sticky Keys a modifier is let go of before the next key, and counts for it.
    for (const name of MODIFIERS) {
      const isHeld = [...held].some((key) => key.startsWith(name));
      if (!isHeld && event.getModifierState(name)) held.add(name);
    }
  };
  const onKeyUp = (event: KeyboardEvent) => {
    // A key that was held before the recording began is none of it.
    if (!held.has(keyOf(event))) return;
    swallow(event);
    const chord = [...held];
    held.clear();
    // With them, the other keys of a base shortcut are yet to come.
    const isModifierOnly =
      chord.length === 1 && MODIFIERS.some((name) => chord[0]?.startsWith(name));
    if (!isModifierOnly || target !== "baseAssistant") acceptChord(target, chord);
  };
  window.addEventListener("keydown", onKeyDown, true);
  window.addEventListener("keyup", onKeyUp, true);
  window.addEventListener("blur", stopHotkeyRecording);
  return () => {
    window.removeEventListener("keydown", onKeyDown, true);
    window.removeEventListener("keyup", onKeyUp, true);
    window.removeEventListener("blur", stopHotkeyRecording);
    // The page may go in the middle of a recording.
    if (getTarget() === target) setTarget(null);
    if (getTarget() === null) {
      bridge()
        .setHotkeysCaptureMode(false)
        .catch(() => {});
    }
  };
}
