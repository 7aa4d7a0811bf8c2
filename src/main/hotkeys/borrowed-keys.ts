import { globalShortcut } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";

/** What keys do, by their names, while they are borrowed from the program in front. */
export type KeyActions = Readonly<Record<string, (accelerator: string) => void>>;

/** The backtick is heard with any of these. Escape has other meanings with them. */
const MODIFIERS = [
  "",
  "Ctrl+",
  "Shift+",
  "Alt+",
  "Ctrl+Shift+",
  "Ctrl+Alt+",
  "Shift+Alt+",
  "Ctrl+Shift+Alt+",
];

/**
 * On X11 the shell looks for the key that writes a backtick. Many keyboards have none, and it then takes
 * all keys from everybody. So there the key listener holds the key back, by its place. Not with Alt or
 * Meta, by which desktops go from one window of a program to the next.
 */
const HELD_BY_LISTENER = [[], ["Ctrl"], ["Shift"], ["Ctrl", "Shift"]].map((modifiers) => ({
  keys: [...modifiers, "`"],
}));
const isHeldByListener = (key: string) => key === "`" && process.platform === "linux";

function listAccelerators(key: string): string[] {
  if (isHeldByListener(key)) return [];
  return key === "`" ? MODIFIERS.map((modifiers) => modifiers + key) : [key];
}

/** The keys that are ours for now, and what the shell hears of them. */
export function createBorrowedKeys() {
  let actions: KeyActions = {};
  const shortcuts = new Set<string>();

  function take(key: string, accelerator: string): void {
    if (shortcuts.has(accelerator)) return;
    try {
      const isTaken = globalShortcut.register(accelerator, () => actions[key]?.(accelerator));
      if (isTaken) shortcuts.add(accelerator);
    } catch {
      // As if another program had it.
    }
  }

  function giveBack(accelerator: string): void {
    shortcuts.delete(accelerator);
    try {
      globalShortcut.unregister(accelerator);
    } catch (error) {
      console.warn(`Failed to unregister the shortcut ${accelerator}:`, errorMessage(error));
    }
  }

  return {
    list: (): string[] => Object.keys(actions),
    /** What the key listener has to hold back, whether or not the hotkey is held. */
    listChords: () => (Object.keys(actions).some(isHeldByListener) ? HELD_BY_LISTENER : []),
    /** The key listener has heard it. */
    press: (key: string): void => actions[key]?.(key),
    /** These, and no others any more. What another program has now may be free the next time. */
    borrow(next: KeyActions): void {
      const before = actions;
      actions = next;
      const wanted = Object.keys(next).flatMap(listAccelerators);
      for (const accelerator of shortcuts) if (!wanted.includes(accelerator)) giveBack(accelerator);
      for (const key of Object.keys(next)) {
        const accelerators = listAccelerators(key);
        for (const accelerator of accelerators) take(key, accelerator);
        const isOurs = isHeldByListener(key) || accelerators.some((name) => shortcuts.has(name));
        // It is asked for again with each word that the pill's preview shows.
        if (!isOurs && !(key in before)) {
          console.warn(`No shortcut could be registered for ${key}.`);
        }
      }
    },
  };
}
