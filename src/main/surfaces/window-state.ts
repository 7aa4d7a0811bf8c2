/*
 * Keeps one shared, mutable record of the surfaces' windows, the IPC registry and the quitting
 * flag, and answers which windows can still be used. Lookups through getLiveWindow turn a
 * destroyed window into null, while getMainWindow and getRendererWindows hand out what is stored,
 * unchecked. Sending asks for the page's presence first, then for a live window, then for the
 * registry.
 */
import type { BrowserWindow } from "electron";
import type { EventChannelName, PayloadOf } from "../../shared/ipc/contract.ts";
import type { RendererSurface } from "../../shared/ipc/surface-pages.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { isPageGone } from "./page-presence.ts";

export type SurfaceWindowMap = Record<RendererSurface, BrowserWindow | null>;

/** What all windows share. A stored window may already be on its way out. */
export const windowState = {
  windows: {
    main: null,
    engine: null,
    overlay: null,
    "overlay-preview": null,
    "copilot-panel": null,
  } as SurfaceWindowMap,
  registry: null as IpcRegistry | null,
  appQuitting: false,
};

export function setIpcRegistry(registry: IpcRegistry | null = null): void {
  windowState.registry = registry;
}

export const getRendererWindows = (): SurfaceWindowMap => windowState.windows;
export const getMainWindow = (): BrowserWindow | null => windowState.windows.main;
export const getEngineWindow = (): BrowserWindow | null => getLiveWindow("engine");

export function isLiveWindow(window: BrowserWindow | null | undefined): window is BrowserWindow {
  return Boolean(window && !window.isDestroyed());
}

export function getLiveWindow(surface: RendererSurface): BrowserWindow | null {
  const window = windowState.windows[surface];
  return isLiveWindow(window) ? window : null;
}

/** The way to tell a page something. False when there is no page that could hear it. */
export function sendToSurface<Channel extends EventChannelName>(
  surface: RendererSurface,
  channel: Channel,
  payload: PayloadOf<Channel>,
): boolean {
  // A page can be gone while its window still exists, as after a renderer crash, so the window
  // alone does not settle it.
  const window = isPageGone(surface) ? null : getLiveWindow(surface);
  // With no registry set yet, the optional call gives undefined, which is answered as false.
  return window ? (windowState.registry?.send(window, channel, payload) ?? false) : false;
}
