import { randomUUID } from "node:crypto";
import type { IndicatorState } from "../../shared/overlay/overlay-session.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import { onPageLost } from "../surfaces/page-presence.ts";
import { getLiveWindow, sendToSurface } from "../surfaces/window-state.ts";

// Escape and the backtick belong to the application in front. They are borrowed only while somebody
// speaks: right after a sentence, an editor may need its Escape.

const DOUBLE_ESC_WINDOW_MS = 1000;
/** Less than any keyboard waits before it repeats a key that is held. */
const NEW_PRESS_MS = 200;
const BACKTICK_TOGGLE_DEDUPE_MS = 250;

/** By a clock that nobody sets back, as all lengths here. */
let lastEscapePressMs = Number.NEGATIVE_INFINITY;
let lastBacktickToggleAtMs = Number.NEGATIVE_INFINITY;

function handleEscapePress(): void {
  // Where the key listener does not see the key, it answers 0.
  const heldMs = registerHotkey.getHeldMs("Escape");
  // Slow Keys pass a press on only after a while.
  const pressedAtMs = performance.now() - heldMs;
  const sinceLastPressMs = pressedAtMs - lastEscapePressMs;
  // A shortcut fires again and again while its key is held, which must not count as a double press.
  if (heldMs > NEW_PRESS_MS && sinceLastPressMs < NEW_PRESS_MS) return;
  const isSecondPress = sinceLastPressMs <= DOUBLE_ESC_WINDOW_MS;
  lastEscapePressMs = isSecondPress ? Number.NEGATIVE_INFINITY : pressedAtMs;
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

export function followRecordingForShortcuts({ phase, mode }: IndicatorState): void {
  // Neither key does anything in a meeting, which lasts for hours.
  if (phase === "recording" && mode !== "meeting") {
    registerHotkey.borrowKeys({ Escape: handleEscapePress, "`": sendDictationToggleToRenderer });
    return;
  }
  registerHotkey.borrowKeys({});
  lastEscapePressMs = Number.NEGATIVE_INFINITY;
  lastBacktickToggleAtMs = Number.NEGATIVE_INFINITY;
}

// An engine that has gone cannot say that its recording is over.
onPageLost("engine", () => followRecordingForShortcuts({ phase: "idle", mode: "none" }));
