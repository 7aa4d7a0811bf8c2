import { errorMessage } from "../../shared/errors/error-message.ts";
import type { OverlayConfig } from "../../shared/overlay/overlay-config.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { persistLocalConfig } from "../settings/persist-settings.ts";

/** For what the user changes on the pill itself. Settings shows it too, and must not undo it. */
function save(ctx: IpcHandlerContext, overlay: Partial<OverlayConfig>, purpose: string): void {
  try {
    const next = simplemerge(ctx.getConfig(), { app: { overlay } });
    persistLocalConfig(ctx, next, { broadcast: true });
  } catch (error) {
    console.error(`Failed to persist ${purpose}:`, errorMessage(error));
  }
}

export const persistIdleQuickLineConfig = (
  ctx: IpcHandlerContext,
  patch: Pick<OverlayConfig, "idleQuickLineEnabled" | "idleQuickLineSnoozedUntilMs">,
): void => save(ctx, patch, "mini bar visibility");

export function persistFixedOverlayPositionMode(ctx: IpcHandlerContext): void {
  if (ctx.getConfig().app.overlay.positionMode === "fixed") return;
  save(ctx, { positionMode: "fixed" }, "overlay drag mode");
}

export const persistOverlaySize = (ctx: IpcHandlerContext, size: OverlayConfig["size"]): void =>
  save(ctx, { size }, "overlay resize");
