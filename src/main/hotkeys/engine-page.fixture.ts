import type { HotkeyTriggerPayload } from "../../shared/native/hotkey-trigger.ts";
import { reportPageReady } from "../surfaces/page-presence.ts";
import { windowState } from "../surfaces/window-state.ts";

type ReceivedTrigger = { atMs: number; channel: string; payload: HotkeyTriggerPayload };

/** Tests: an engine page that is ready, and notes what reaches it. */
export function connectEnginePage(): ReceivedTrigger[] {
  const received: ReceivedTrigger[] = [];
  const page = { isDestroyed: () => false, isLoadingMainFrame: () => false };
  windowState.windows.engine = { isDestroyed: () => false, webContents: page } as never;
  windowState.registry = {
    send: (_target: unknown, channel: string, payload: HotkeyTriggerPayload) =>
      received.push({ atMs: Date.now(), channel, payload }),
  } as never;
  reportPageReady("engine");
  reportPageReady("overlay");
  return received;
}
