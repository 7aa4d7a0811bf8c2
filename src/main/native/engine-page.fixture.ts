/*
 * Puts the hotkey bridge into its ready state and records each trigger that it sends through the
 * registry.
 */
import type { BrowserWindow } from "electron";
import type { HotkeyTriggerPayload } from "../../shared/native/hotkey-trigger.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import {
  configureHotkeyEventBridge,
  markHotkeyEngineReady,
  markHotkeyOverlayRendererReady,
} from "./hotkey-event-bridge.ts";

export type ReceivedTrigger = { atMs: number; channel: string; payload: HotkeyTriggerPayload };

/** Tests: an engine page that is ready, and notes what reaches it. */
export function connectEnginePage() {
  const received: ReceivedTrigger[] = [];
  // Answers just what the bridge asks of a page before it sends.
  const page = { isDestroyed: () => false, isLoadingMainFrame: () => false };
  const engineWindow = { isDestroyed: () => false, webContents: page } as unknown as BrowserWindow;
  const registry = {
    send: (_target: unknown, channel: string, payload: HotkeyTriggerPayload) =>
      received.push({ atMs: Date.now(), channel, payload }),
  } as unknown as IpcRegistry;
  // No window getter is configured, so a test must pass the returned one along with its triggers;
  // the readiness milestone isn't reached here.
  configureHotkeyEventBridge({ registry });
  markHotkeyEngineReady();
  markHotkeyOverlayRendererReady();
  return { received, getEngineWindow: () => engineWindow };
}
