/*
 * Asks the native text writer up to three times to activate a window, and answers false instead of
 * failing.
 */
import { setTimeout as delay } from "node:timers/promises";
import { execNativeTextWriterJson } from "./native-text-writer.ts";

const ACTIVATION_TIMEOUT_MS = 1500;
const ATTEMPTS = 3;
const RETRY_DELAY_MS = 90;

/** Brings another application's window to the front. Windows only; false everywhere else. */
export async function activateWindowByHwnd(hwnd: string): Promise<boolean> {
  const handle = hwnd.trim();
  if (!handle || process.platform !== "win32") return false;
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    if (attempt > 1) await delay(RETRY_DELAY_MS);
    const reply = await execNativeTextWriterJson(
      "activate_window",
      { hwnd: handle },
      { timeoutMs: ACTIVATION_TIMEOUT_MS },
    ).catch(() => null);
    if (reply?.success === true) return true;
  }
  return false;
}
