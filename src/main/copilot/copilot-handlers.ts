import { BrowserWindow } from "electron";
import { hasEntitlement } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import {
  markPanelSessionApplied,
  setPanelReady,
  showPanelWithData,
} from "../copilot-panel/panel-sessions.ts";
import type { IpcRegistry } from "../ipc/registry.ts";

export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.on("panel-ready", ({ sender }) => setPanelReady(BrowserWindow.fromWebContents(sender)));
  registry.on("panel-session-applied", ({ sender }, { sessionId }) => {
    markPanelSessionApplied(BrowserWindow.fromWebContents(sender), sessionId);
  });
  registry.handle("copilot-chat-open-panel", (_sender, request) =>
    hasEntitlement(ctx, "copilotAccess") ? showPanelWithData(request) : undefined,
  );
}
