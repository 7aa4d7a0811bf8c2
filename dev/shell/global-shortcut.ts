import { type ChildProcess, spawn } from "node:child_process";
import { openKeyboard, readAccelerator, returnKey, takeKey } from "./x11-keys.ts";

const callbacks = new Map<string, () => void>();

function handlePress(keysym: number, modifiers: number): void {
  for (const [accelerator, callback] of callbacks) {
    const wanted = readAccelerator(accelerator);
    if (wanted.keysym === keysym && wanted.modifiers === modifiers) callback();
  }
}

let keyboard: ReturnType<typeof openKeyboard> | undefined;

/** Without a display there are no keys to press. */
function onKeyboard(change: typeof takeKey, accelerator: string): void {
  if (!process.env.DISPLAY) return;
  keyboard ??= openKeyboard(process.env.DISPLAY, handlePress);
  keyboard.then(
    (opened) => change(opened, accelerator),
    (error) => console.warn(`Global shortcuts don't work here: ${error.message}`),
  );
}

/** Takes real keys from other programs, each with exactly its modifiers, as a desktop does. */
export const globalShortcut = {
  register(accelerator: string, callback: () => void) {
    if (callbacks.has(accelerator)) return false;
    callbacks.set(accelerator, callback);
    onKeyboard(takeKey, accelerator);
    return true;
  },
  registerAll(accelerators: string[], callback: () => void) {
    for (const accelerator of accelerators) globalShortcut.register(accelerator, callback);
  },
  isRegistered: (accelerator: string) => callbacks.has(accelerator),
  unregister(accelerator: string) {
    if (callbacks.delete(accelerator)) onKeyboard(returnKey, accelerator);
  },
  unregisterAll() {
    for (const accelerator of [...callbacks.keys()]) globalShortcut.unregister(accelerator);
  },
} satisfies Partial<Electron.GlobalShortcut>;

let hand: ChildProcess | null = null;

/** Presses a real key, under whatever keys are held. Only the display knows who hears it. */
export function pressKey(key: string): void {
  hand ??= spawn("xdotool", ["-"], { stdio: ["pipe", "ignore", "ignore"] });
  hand.unref();
  hand.stdin?.write(`key --delay 0 ${key === "`" ? "grave" : key}\n`);
}

export function registeredShortcuts(): string[] {
  return [...callbacks.keys()];
}
