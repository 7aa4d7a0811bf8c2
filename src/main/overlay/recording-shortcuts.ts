import { randomUUID } from "node:crypto";
import { globalShortcut } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { canGiveUpText, type IndicatorState } from "../../shared/overlay/overlay-session.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import { onPageLost } from "../surfaces/page-presence.ts";
import { getLiveWindow, sendToSurface } from "../surfaces/window-state.ts";

// Escape and the backtick belong to the application in front. They are borrowed only while there is
// something to cancel, or to be rewritten: from the shell, and under the held hotkey from the key
// listener.

const DOUBLE_ESC_WINDOW_MS = 1000;
/** Less than any keyboard waits before it repeats a key that is held. */
const NEW_PRESS_MS = 200;
const BACKTICK_TOGGLE_DEDUPE_MS = 250;

const BACKTICK_VARIANTS = [
  "",
  "Ctrl+",
  "Shift+",
  "Alt+",
  "Ctrl+Shift+",
  "Ctrl+Alt+",
  "Shift+Alt+",
  "Ctrl+Shift+Alt+",
].map((modifiers) => `${modifiers}\``);

let quickRecordingCancelActive = false;
let backtickToggleActive = false;
let quickRecordingCancelRegistered = false;
let backtickToggleRegistered = false;
/** By a clock that nobody sets back, as all lengths here. */
let lastEscapePressMs = Number.NEGATIVE_INFINITY;
let lastBacktickToggleAtMs = Number.NEGATIVE_INFINITY;

function registerShortcut(accelerator: string, onPress: () => void): boolean {
  try {
    return globalShortcut.register(accelerator, onPress);
  } catch {
    return false;
  }
}

function handleEscapePress(): void {
  const nowMs = performance.now();
  const isSecondPress = nowMs - lastEscapePressMs <= DOUBLE_ESC_WINDOW_MS;
  // A shortcut fires again and again while its key is held, which must not count as a double press.
  // Where the key listener does not see the key, it answers 0.
  if (isSecondPress && registerHotkey.getHeldMs("Escape") > NEW_PRESS_MS) return;
  lastEscapePressMs = isSecondPress ? Number.NEGATIVE_INFINITY : nowMs;
  if (!isSecondPress) return;
  const triggeredAtMs = Date.now();
  sendToSurface("engine", "quick-recording-cancel", { reason: "escape", triggeredAtMs });
}

function sendDictationToggleToRenderer(hotkey: string): void {
  if (!getLiveWindow("engine")) return;
  const nowMs = performance.now();
  const triggeredAtMs = Date.now();
  const log = (stage: string, details: object = {}) => {
    const line = { stage, type: "toggle_improve", source: "global-hotkey", hotkey, ...details };
    console.info("[overlay-action]", JSON.stringify(line));
  };
  if (nowMs - lastBacktickToggleAtMs < BACKTICK_TOGGLE_DEDUPE_MS) {
    log("global_hotkey_duplicate_ignored");
    return;
  }
  lastBacktickToggleAtMs = nowMs;
  sendToSurface("engine", "overlay-action", {
    actionId: randomUUID(),
    type: "toggle_improve",
    source: "global-hotkey",
    event: "toggle-improve",
    hotkey,
    triggeredAtMs,
  });
  log("global_hotkey_dispatched", { triggeredAtMs });
}

export function resetQuickRecordingCancelState(): void {
  if (!quickRecordingCancelRegistered) return;
  try {
    globalShortcut.unregister("Escape");
  } catch (error) {
    console.warn("Failed to unregister Escape quick-cancel hotkey:", errorMessage(error));
  }
  quickRecordingCancelRegistered = false;
  lastEscapePressMs = Number.NEGATIVE_INFINITY;
}

export function syncQuickRecordingCancelHotkey(): void {
  if (!quickRecordingCancelActive) resetQuickRecordingCancelState();
  else quickRecordingCancelRegistered ||= registerShortcut("Escape", handleEscapePress);
}

export function resetBacktickToggleState(): void {
  if (!backtickToggleRegistered) return;
  for (const accelerator of BACKTICK_VARIANTS) {
    try {
      globalShortcut.unregister(accelerator);
    } catch {
      // This one was never ours.
    }
  }
  backtickToggleRegistered = false;
  lastBacktickToggleAtMs = Number.NEGATIVE_INFINITY;
}

export function syncBacktickToggleHotkey(): void {
  if (!backtickToggleActive) {
    resetBacktickToggleState();
    return;
  }
  if (backtickToggleRegistered) return;
  const registered = BACKTICK_VARIANTS.filter((accelerator) =>
    registerShortcut(accelerator, () => sendDictationToggleToRenderer(accelerator)),
  );
  backtickToggleRegistered = registered.length > 0;
  if (!backtickToggleRegistered) {
    console.warn("Dictation toggle hotkey: no backtick variant registered successfully");
  }
}

export function followRecordingForShortcuts(state: IndicatorState): void {
  // Neither key does anything in a meeting, which lasts for hours.
  const isRecording = state.phase === "recording" && state.mode !== "meeting";
  backtickToggleActive = isRecording;
  quickRecordingCancelActive = isRecording || canGiveUpText(state);
  syncQuickRecordingCancelHotkey();
  syncBacktickToggleHotkey();
  registerHotkey.borrowKeys({
    ...(quickRecordingCancelActive && { Escape: handleEscapePress }),
    ...(backtickToggleActive && { "`": () => sendDictationToggleToRenderer("`") }),
  });
}

// An engine that has gone cannot say that its recording is over.
onPageLost("engine", () => followRecordingForShortcuts({ phase: "idle", mode: "none" }));
