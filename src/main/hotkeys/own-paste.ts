import { setTimeout as delay } from "node:timers/promises";

/** How late the listener may tell of the keys that another program has pressed for us. */
const OWN_KEYS_DELAY_MS = 50;

/** Where another program presses Ctrl+V for us, the key listener hears that too. */
export function createOwnPaste(heldKeys: ReadonlySet<string>) {
  let onPress: ((isSpoiled: boolean) => void) | null = null;
  return {
    /** Whether this key is ours: among the held keys it would make a longer chord of the next press. */
    claims(key: string): boolean {
      if (key !== "V" || !onPress) return false;
      const spoilers = process.platform === "darwin" ? ["Ctrl", "Alt"] : ["Meta", "Alt"];
      onPress(spoilers.some((spoiler) => heldKeys.has(spoiler)));
      return true;
    },
    /** Spoiled: a press came in between, which made another shortcut of the keys. */
    async watch<Reply>(press: () => Promise<Reply>): Promise<{ reply: Reply; isSpoiled: boolean }> {
      const ownPaste = Promise.withResolvers<boolean>();
      onPress = ownPaste.resolve;
      try {
        const reply = await press();
        const isSpoiled = await Promise.race([ownPaste.promise, delay(OWN_KEYS_DELAY_MS, false)]);
        return { reply, isSpoiled };
      } finally {
        onPress = null;
      }
    },
  };
}
