import { createGestureReleaseWaits, type GestureReleaseWait } from "./gesture-release-waits.ts";
import type { HotkeyChords } from "./hotkey-chords.ts";

const MODIFIER_KEYS = ["Ctrl", "Meta", "Shift", "Alt"];
const STUCK_KEY_TIMEOUT_MS = 5000;

export const isModifierKey = (key: string): boolean => MODIFIER_KEYS.includes(key);

export type HeldKeys = ReturnType<typeof createHeldKeys>;

/** Which keys are down, and who waits until they are up. */
export function createHeldKeys(getChords: () => HotkeyChords | null, isHeldToSpeak: () => boolean) {
  /** When each key went down, for the gestures. A key whose release got lost is swept out. */
  const pressed = new Map<string, number>();
  /** What the listener says is down, for those who wait for the release. */
  const observed = new Set<string>();
  const waits = createGestureReleaseWaits(getObservedGestureKeys, isHeldToSpeak);

  /** The keys of the hotkeys, and all modifiers: while one is down, no paste is safe. */
  function getObservedGestureKeys(): string[] {
    const keys = new Set([...(getChords()?.gestureKeys ?? []), ...MODIFIER_KEYS]);
    return [...keys].filter((key) => observed.has(key));
  }

  const waitForRelease: GestureReleaseWait = async (options) => {
    const result = await waits.wait(options);
    // Their release got lost. That may cost one text its way, but not all that follow.
    if (result.reason === "timeout") {
      for (const key of result.remainingKeys) observed.delete(key);
    }
    return result;
  };

  return {
    /** In the order of their presses. */
    pressed: pressed as ReadonlyMap<string, number>,
    observed: observed as ReadonlySet<string>,
    getObservedGestureKeys,
    waitForRelease,
    /** False for a key that repeats. */
    press(key: string): boolean {
      observed.add(key);
      const isNew = !pressed.has(key);
      if (isNew) pressed.set(key, performance.now());
      waits.refresh();
      return isNew;
    },
    release(key: string): void {
      observed.delete(key);
      pressed.delete(key);
      waits.refresh();
    },
    /** Their releases got lost, as far as gestures are concerned. */
    forgetPresses(keys: readonly string[]): void {
      for (const key of keys) pressed.delete(key);
    },
    getStuckKeys(): string[] {
      const nowMs = performance.now();
      return [...pressed.keys()].filter(
        (key) => nowMs - (pressed.get(key) ?? nowMs) >= STUCK_KEY_TIMEOUT_MS,
      );
    },
    forget(reason: "input_reset" | "listener_stopped" = "input_reset"): void {
      pressed.clear();
      observed.clear();
      waits.endAll(reason);
    },
  };
}
