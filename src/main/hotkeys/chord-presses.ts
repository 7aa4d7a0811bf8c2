import type { HotkeyLatchMode } from "../../shared/native/hotkey-trigger.ts";
import type { GestureEvent } from "./gestures.ts";
import { type HeldKeys, isModifierKey } from "./held-keys.ts";
import type { HotkeyChords } from "./hotkey-chords.ts";

const LOST_RELEASE_MS = 5000;

/** Tells presses and releases of the hotkey's chord from those of its keys. */
export function createChordPresses(
  { baseKeys, gestureKeys, latchKeys }: HotkeyChords,
  heldKeys: HeldKeys,
  onMove: (event: GestureEvent) => void,
) {
  /** From the press of the last key to the release of the last one. */
  let isPressed = false;
  /** The last key before the chord wrote something: what was down by then is no part of a chord. */
  let isTyping = false;
  /** Another key went down in it, as in Ctrl+Win+Right, which goes to the next desktop. */
  let isShortcut = false;
  let lostReleaseTimer: NodeJS.Timeout | undefined;

  const getHeldBaseKeys = () => baseKeys.filter((key) => heldKeys.pressed.has(key));

  /** Any other key makes a longer chord, but not the last letter of a word, or the Shift that it had. */
  function isAlone(): boolean {
    const inOrder = [...heldKeys.pressed.keys()];
    const start = isTyping ? inOrder.findIndex((key) => baseKeys.includes(key)) : 0;
    return inOrder.slice(start).every((key) => gestureKeys.has(key));
  }

  function release(): void {
    isPressed = false;
    onMove({ type: "release", atMs: performance.now(), isShortcut });
  }

  return {
    isPressed: () => isPressed,
    /** An empty key is one that repeats: a latch key would start one recording after the other. */
    keyDown(key: string): void {
      const heldCount = getHeldBaseKeys().length;
      const isDown = heldCount === baseKeys.length;
      const atMs = performance.now();
      if (key && heldCount === 0) isTyping = !isModifierKey(key);
      const wasPressed = isPressed;
      isShortcut = wasPressed && (isShortcut || (key !== "" && !gestureKeys.has(key)));
      // Letting go of one key of the chord and pressing it again is the same press.
      isPressed = isDown || (wasPressed && heldCount > 0);
      if (isDown) clearTimeout(lostReleaseTimer);
      if (!isDown || !isAlone()) return;
      if (!wasPressed) onMove({ type: "press", atMs });
      for (const mode of ["dictation", "copilot"] satisfies HotkeyLatchMode[]) {
        if (key === latchKeys[mode]) onMove({ type: "latchKey", mode, atMs });
      }
    },
    keyUp(): void {
      if (!isPressed) return;
      const stillHeld = getHeldBaseKeys();
      if (stillHeld.length === baseKeys.length) return;
      clearTimeout(lostReleaseTimer);
      if (stillHeld.length === 0) release();
      // When the release of a letter gets lost, the hold would never end. A modifier that stays down
      // is taken at its word: people do let go of the chord one key after the other.
      else if (!stillHeld.some(isModifierKey)) {
        lostReleaseTimer = setTimeout(() => {
          heldKeys.forgetPresses(stillHeld);
          release();
        }, LOST_RELEASE_MS).unref();
      }
    },
    forget(): void {
      clearTimeout(lostReleaseTimer);
      isPressed = false;
    },
  };
}
