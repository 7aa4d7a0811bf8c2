/*
 * Passes hotkey triggers to the engine's page and keeps track of whether they can arrive. Two
 * ready flags, set by the mark functions, and the state of the window decide over each send; a
 * trigger that can't be delivered is dropped, not queued. Once both flags are set and the page has
 * loaded, `onHotkeyReady` runs one time, and a timer asks again while the page still loads. Either
 * not-ready mark makes that report possible again.
 */
import type { BrowserWindow } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { HotkeyEventName, HotkeyTriggerPayload } from "../../shared/native/hotkey-trigger.ts";
import type { StartupHotkeyReport } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { isDictationRecording } from "../overlay/overlay-state.ts";
import type { HotkeyRegistrar } from "./native-hotkey-registrar.ts";
import { preparePaste } from "./paste-keystroke.ts";

const RECHECK_INTERVAL_MS = 50;
/**
 * Together with the interval this limits the waiting to about five seconds.
 */
const MAX_RECHECKS = 100;

export type EngineWindowGetter = () => BrowserWindow | null;

export type HotkeyEventBridgeOptions = {
  getEngineWindow?: EngineWindowGetter;
  onStartupHotkey?: (report: StartupHotkeyReport) => void;
  onHotkeyReady?: () => void;
  onHotkeyNotReady?: () => void;
  registry?: IpcRegistry;
};

let hooks: HotkeyEventBridgeOptions = {};
let engineReady = false;
let overlayRendererReady = false;
let hotkeyReadyNotified = false;
let recheckTimer: NodeJS.Timeout | null = null;
let recheckCount = 0;
let areLatchChannelsRegistered = false;

export function configureHotkeyEventBridge(options: HotkeyEventBridgeOptions): void {
  // Replaces the whole set: a hook that is left out is gone, not kept from before.
  hooks = options;
}

/** True when the engine got the trigger. A press that comes too early is answered by feedback. */
export function sendHotkeyTrigger(
  eventName: HotkeyEventName,
  getEngineWindow: EngineWindowGetter | undefined,
  payload: HotkeyTriggerPayload,
): boolean {
  // The caller's getter goes first; the readiness check uses only the configured one.
  const engineWindow = (getEngineWindow ?? hooks.getEngineWindow)?.() ?? null;
  if (isReadyFor(payload) && canReceive(engineWindow) && hooks.registry) {
    hooks.registry.send(engineWindow, eventName, payload);
    // These triggers end a recording. The preparation comes after the send, so the trigger doesn't
    // wait for it.
    if (payload.phase === "up" || payload.gesture.startsWith("stop-latched-")) preparePaste();
    return true;
  }
  // A release stays silent, so holding and letting go of a key too early gives one message, not
  // two.
  if (payload.phase === "down") reportEarlyStart({ eventName, payload });
  return false;
}

/** Tells the user that it is still too early, after a press as after a click on the mini bar. */
export function reportEarlyStart(trigger: Omit<StartupHotkeyReport, "status"> = {}): void {
  runHook("Startup hotkey feedback failed:", () =>
    hooks.onStartupHotkey?.({ status: "renderer-unavailable", ...trigger }),
  );
}

export const isHotkeyEngineReady = (): boolean => engineReady;

export function markHotkeyEngineReady(): { success: true } {
  engineReady = true;
  return reportOnceReady();
}

export function markHotkeyOverlayRendererReady(): { success: true } {
  overlayRendererReady = true;
  return reportOnceReady();
}

export function markHotkeyEngineNotReady(): void {
  // Read before the flag is cleared, so that a repeated call doesn't run the hook again.
  const wasReady = engineReady;
  engineReady = false;
  resetMilestone(wasReady);
}

export function markHotkeyOverlayRendererNotReady(): void {
  const wasReady = overlayRendererReady;
  overlayRendererReady = false;
  resetMilestone(wasReady);
}

/** Lets the engine clear or restore the latch, so that the next press means what the user sees. */
export function registerHotkeyLatchStateReset(options: {
  registry: IpcRegistry;
  registerHotkey: Pick<HotkeyRegistrar, "clearLatchedState" | "setLatchedState">;
}): void {
  // A second call would add a second pair of listeners; the first registrar stays in use.
  if (areLatchChannelsRegistered) return;
  areLatchChannelsRegistered = true;
  const { registry, registerHotkey } = options;
  registry.on("hotkeys-clear-latched-state", (_sender, reason) => {
    registerHotkey.clearLatchedState(typeof reason === "string" ? reason : "");
  });
  registry.on("hotkeys-set-latched-state", (_sender, request) => {
    // The request comes from a page, so its shape is checked; an unknown mode or a reason that
    // isn't text becomes an empty string.
    const mode = request?.mode;
    registerHotkey.setLatchedState(
      mode === "dictation" || mode === "copilot" ? mode : "",
      typeof request?.reason === "string" ? request.reason : "",
    );
  });
}

function areBothReady(): boolean {
  return engineReady && overlayRendererReady;
}

/** Nothing starts without the overlay; but a recording must end while the overlay's page reloads. */
function isReadyFor({ phase, gesture }: HotkeyTriggerPayload): boolean {
  // One that was started with the mouse ends with a plain press.
  const endsRecording =
    phase === "up" || gesture.startsWith("stop-latched-") || isDictationRecording();
  // The window is checked apart from this, so even a trigger that ends a recording isn't sent to a
  // loading page.
  return endsRecording ? engineReady : areBothReady();
}

function canReceive(window: BrowserWindow | null): boolean {
  if (!window || window.isDestroyed()) return false;
  const page = window.webContents;
  // While the main frame loads, the page's listeners may not exist yet and a message could be
  // lost.
  return Boolean(page) && !page.isDestroyed() && !page.isLoadingMainFrame();
}

function reportOnceReady(): { success: true } {
  checkMilestone();
  scheduleRecheck();
  return { success: true };
}

function checkMilestone(): void {
  if (hotkeyReadyNotified || !areBothReady()) return;
  if (!canReceive(hooks.getEngineWindow?.() ?? null)) return;
  // Set before the hook runs, so a hook that marks something ready again can't cause a second
  // report.
  hotkeyReadyNotified = true;
  stopRechecks();
  runHook("Hotkey readiness milestone failed:", () => hooks.onHotkeyReady?.());
}

/** The page can report ready while the shell still counts it as loading. */
function scheduleRecheck(): void {
  // At most one timer waits at a time. Once the limit is reached, only a new ready mark checks
  // again, until a report or a not-ready mark resets the count.
  if (!areBothReady() || hotkeyReadyNotified || recheckTimer || recheckCount >= MAX_RECHECKS) {
    return;
  }
  // Unreferenced, so that waiting for the page doesn't keep the process alive.
  recheckTimer = setTimeout(() => {
    recheckTimer = null;
    recheckCount += 1;
    checkMilestone();
    scheduleRecheck();
  }, RECHECK_INTERVAL_MS).unref();
}

function stopRechecks(): void {
  clearTimeout(recheckTimer ?? undefined);
  recheckTimer = null;
  recheckCount = 0;
}

function resetMilestone(wasReady: boolean): void {
  hotkeyReadyNotified = false;
  stopRechecks();
  // One flag that was set is enough, so this hook can run although `onHotkeyReady` never did.
  if (wasReady) runHook("Hotkey readiness reset failed:", () => hooks.onHotkeyNotReady?.());
}

/**
 * An error thrown by a hook is logged here, so it can't break the trigger or mark that led to it.
 */
function runHook(failure: string, hook: () => void): void {
  try {
    hook();
  } catch (error) {
    console.warn(failure, errorMessage(error));
  }
}
