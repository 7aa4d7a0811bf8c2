import { errorMessage } from "../../shared/errors/error-message.ts";
import type { OverlayConfig } from "../../shared/overlay/overlay-config.ts";
import type { Size } from "../../shared/overlay/overlay-geometry.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { saveConfig } from "../settings/config-file.ts";
import { applyOverlayConfig } from "./overlay-settings.ts";

function save(
  ctx: IpcHandlerContext,
  overlay: Partial<OverlayConfig>,
  options?: { broadcast: boolean },
): AppConfig {
  const saved = saveConfig(simplemerge(ctx.getConfig(), { app: { overlay } }));
  ctx.setConfig(saved, options);
  return saved;
}

const apply = ({ app }: AppConfig) => applyOverlayConfig(app.overlay, app.baseAssistantHotkey);

/** Settings shows these switches too, so the main window hears of them. */
export function persistIdleQuickLineConfig(
  ctx: IpcHandlerContext,
  patch: Pick<OverlayConfig, "idleQuickLineEnabled" | "idleQuickLineSnoozedUntilMs">,
): void {
  try {
    apply(save(ctx, patch, { broadcast: true }));
  } catch (error) {
    console.error("Failed to persist mini bar visibility:", errorMessage(error));
  }
}

/** Whoever drags the pill wants it to stay there. */
export function persistFixedOverlayPositionMode(ctx: IpcHandlerContext): void {
  if (ctx.getConfig().app.overlay.positionMode === "fixed") return;
  try {
    apply(save(ctx, { positionMode: "fixed" }));
  } catch (error) {
    console.error("Failed to persist overlay drag mode:", errorMessage(error));
  }
}

/** The window already has this size; applying it again would place the pill anew. */
export function persistOverlaySize(ctx: IpcHandlerContext, size: Size): void {
  try {
    save(ctx, { size });
  } catch (error) {
    console.error("Failed to persist overlay resize:", errorMessage(error));
  }
}
