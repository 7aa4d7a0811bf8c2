import { errorMessage } from "../../shared/errors/error-message.ts";
import type { HotkeyTriggerPayload } from "../../shared/native/hotkey-trigger.ts";
import { isPageReady, onPageLost, onPageReady } from "../surfaces/page-presence.ts";
import { getEngineWindow, sendToSurface } from "../surfaces/window-state.ts";

const RECHECK_INTERVAL_MS = 50;
const MAX_RECHECKS = 100;

type HotkeyEventBridgeOptions = {
  onStartupHotkey?: (trigger?: HotkeyTriggerPayload) => void;
  onHotkeyReady?: () => void;
  onHotkeyNotReady?: () => void;
  onHotkeysDead?: () => void;
  /** The text of what was said will follow. */
  onRecordingToEnd?: () => void;
};

let hooks: HotkeyEventBridgeOptions = {};
let recheckTimer: NodeJS.Timeout | undefined;

export function configureHotkeyEventBridge(options: HotkeyEventBridgeOptions): void {
  hooks = options;
}

/** True when the engine got the trigger. A press that comes too early is answered by feedback. */
export function sendHotkeyTrigger(trigger: HotkeyTriggerPayload): boolean {
  if (isReadyFor(trigger) && canEngineReceive()) {
    sendToSurface("engine", trigger.event, trigger);
    if (trigger.phase === "up" || trigger.gesture.startsWith("stop-latched-")) {
      hooks.onRecordingToEnd?.();
    }
    return true;
  }
  if (trigger.phase === "down") reportEarlyStart(trigger);
  return false;
}

/** Tells the user that it is still too early, after a press as after a click on the mini bar. */
export function reportEarlyStart(trigger?: HotkeyTriggerPayload): void {
  runHook("Startup hotkey feedback failed:", () => hooks.onStartupHotkey?.(trigger));
}

export function reportDeadHotkeys(): void {
  runHook("Dead hotkey feedback failed:", () => hooks.onHotkeysDead?.());
}

const areBothReady = (): boolean => isPageReady("engine") && isPageReady("overlay");

/**
 * Nothing starts before both pages are ready. But a recording must end also while the overlay's page
 * reloads, or while it is not sure yet that the engine's page has woken up with the computer.
 */
function isReadyFor({ phase, gesture }: HotkeyTriggerPayload): boolean {
  return phase === "up" || gesture.startsWith("stop-latched-") || areBothReady();
}

function canEngineReceive(): boolean {
  const page = getEngineWindow()?.webContents;
  return page !== undefined && !page.isDestroyed() && !page.isLoadingMainFrame();
}

/** A page can say that it is ready while the shell still counts it as loading. */
function reportOnceReady(checksLeft = MAX_RECHECKS): void {
  clearTimeout(recheckTimer);
  if (!areBothReady()) return;
  if (canEngineReceive()) {
    runHook("Hotkey readiness milestone failed:", () => hooks.onHotkeyReady?.());
  } else if (checksLeft > 0) {
    recheckTimer = setTimeout(reportOnceReady, RECHECK_INTERVAL_MS, checksLeft - 1).unref();
  }
}

function reportNotReady(): void {
  clearTimeout(recheckTimer);
  runHook("Hotkey readiness reset failed:", () => hooks.onHotkeyNotReady?.());
}

function runHook(failure: string, hook: () => void): void {
  try {
    hook();
  } catch (error) {
    console.warn(failure, errorMessage(error));
  }
}

for (const surface of ["engine", "overlay"] as const) {
  onPageReady(surface, reportOnceReady);
  onPageLost(surface, reportNotReady);
}
