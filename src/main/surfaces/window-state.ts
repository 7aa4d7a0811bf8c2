import type { BrowserWindow, Tray } from "electron";
import type { EventChannelName, PayloadOf } from "../../shared/ipc/contract.ts";
import type { RendererSurface } from "../../shared/ipc/surface-pages.ts";
import type { IpcRegistry } from "../ipc/registry.ts";

export type SurfaceWindowMap = Record<RendererSurface, BrowserWindow | null>;

export interface EngineLifecycleHandlers {
  onReset?: (reason: string) => void;
}

/** What every file of this folder shares. A stored window may already be on its way out. */
export const windowState = {
  windows: {
    main: null,
    engine: null,
    overlay: null,
    "overlay-preview": null,
    "copilot-panel": null,
  } as SurfaceWindowMap,
  tray: null as Tray | null,
  registry: null as IpcRegistry | null,
  engineLifecycle: {} as EngineLifecycleHandlers,
  appQuitting: false,
};

export function isLiveWindow(window: BrowserWindow | null | undefined): window is BrowserWindow {
  return Boolean(window && !window.isDestroyed());
}

export function getLiveWindow(surface: RendererSurface): BrowserWindow | null {
  const window = windowState.windows[surface];
  return isLiveWindow(window) ? window : null;
}

export function sendToSurface<Channel extends EventChannelName>(
  surface: RendererSurface,
  channel: Channel,
  payload: PayloadOf<Channel>,
): boolean {
  const window = getLiveWindow(surface);
  return window ? (windowState.registry?.send(window, channel, payload) ?? false) : false;
}

const engineResetListeners: (() => void)[] = [];

/** For what must not outlive the engine's page, whatever ended it. */
export function onEngineReset(listener: () => void): void {
  engineResetListeners.push(listener);
}

export function reportEngineReset(reason: string): void {
  windowState.engineLifecycle.onReset?.(reason);
  for (const listener of engineResetListeners) listener();
}
