/*
 * Offers the active window over IPC, without `fresh`, so an answer can come from the cache.
 */
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { getActiveWindowInfo } from "./active-window.ts";

export function register(_ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.handle("get-active-window-info", () => getActiveWindowInfo());
}
