import { setTimeout as delay } from "node:timers/promises";
import type { BrowserWindow } from "electron";
import { getRendererSupervisor, requestRendererHealth } from "../surfaces/surface-recovery.ts";

const CHECK_EVERY_MS = 5000;

/**
 * The shell notices that a page hangs only by input that it leaves unanswered, and the engine's gets
 * none. A page that is silent twice in a row is ended, and then comes back as after any crash. Once
 * may be the first moment after a sleep.
 */
export async function endEngineWhenItHangs(window: BrowserWindow): Promise<void> {
  /** Whoever was asked then may never have heard the question. */
  const isLookedAfter = () =>
    window.webContents.isLoading() || getRendererSupervisor("engine").isRecovering();
  let wasSilent = false;
  while (true) {
    if (!wasSilent) await delay(CHECK_EVERY_MS, undefined, { ref: false });
    if (window.isDestroyed()) return;
    const wasLookedAfter = isLookedAfter();
    const { reason } = await requestRendererHealth(window, "engine");
    if (window.isDestroyed()) return;
    const isSilent = reason === "timeout" && !wasLookedAfter && !isLookedAfter();
    if (isSilent && wasSilent) {
      console.error("[engine] the page hangs; ending its process");
      window.webContents.forcefullyCrashRenderer();
    }
    wasSilent = isSilent && !wasSilent;
  }
}
