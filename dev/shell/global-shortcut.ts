const callbacks = new Map<string, () => void>();

/** Shortcuts fire when a test triggers them: no key is taken from other programs. */
export const globalShortcut = {
  register(accelerator: string, callback: () => void) {
    if (callbacks.has(accelerator)) return false;
    callbacks.set(accelerator, callback);
    return true;
  },
  registerAll(accelerators: string[], callback: () => void) {
    for (const accelerator of accelerators) globalShortcut.register(accelerator, callback);
  },
  isRegistered: (accelerator: string) => callbacks.has(accelerator),
  unregister: (accelerator: string) => void callbacks.delete(accelerator),
  unregisterAll: () => callbacks.clear(),
} satisfies Partial<Electron.GlobalShortcut>;

export function triggerShortcut(accelerator: string): boolean {
  const callback = callbacks.get(accelerator);
  callback?.();
  return callback !== undefined;
}

export function registeredShortcuts(): string[] {
  return [...callbacks.keys()];
}
