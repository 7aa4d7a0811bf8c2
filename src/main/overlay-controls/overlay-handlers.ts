import type { RuntimeToastRequest } from "../../shared/engine/voice-types.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { refreshOverlayState } from "../overlay/overlay-draw.ts";
import { applyIndicatorState, applyOverlayWaveformLevel } from "../overlay/overlay-indicator.ts";
import { markOverlayStatePainted } from "../overlay/overlay-paint-gates.ts";
import { getOverlayConfig } from "../overlay/overlay-settings.ts";
import {
  beginOverlayManualDrag,
  finishOverlayManualDrag,
  moveOverlayTo,
  resizeOverlaySize,
} from "../overlay/placement/overlay-moves.ts";
import { setOverlayIdleContextMenuHandler } from "../overlay/pointer/overlay-idle-hover.ts";
import { reportOverlayInteractionRegion } from "../overlay/pointer/overlay-pass-through.ts";
import {
  markOverlayPreviewStatePainted,
  reportOverlayPreviewContentHeight,
  setOverlayPreviewTemporaryMode,
} from "../overlay/preview/overlay-preview.ts";
import { followRecordingForShortcuts } from "../overlay/recording-shortcuts.ts";
import { showOverlayToast } from "../overlay/toasts/overlay-toasts.ts";
import { reportPageReady } from "../surfaces/page-presence.ts";
import { dispatchOverlayAction } from "./dispatch-overlay-action.ts";
import { showOverlayIdleMenu } from "./overlay-idle-menu.ts";
import { registerImproveToggle } from "./overlay-improve-toggle.ts";
import { persistFixedOverlayPositionMode, persistOverlaySize } from "./overlay-saved-settings.ts";

/** What a page calls its message: either name will do. */
type DesktopNotificationRequest = RuntimeToastRequest & { body?: string };

export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  setOverlayIdleContextMenuHandler(({ window }) => showOverlayIdleMenu(ctx, window));
  registerImproveToggle(ctx, registry);
  registerStateChannels(ctx, registry);
  registerPointerChannels(ctx, registry);
  registerPreviewChannels(registry);
}

function registerStateChannels(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.on("indicator-state", (_sender, state) => {
    followRecordingForShortcuts(state);
    applyIndicatorState(state);
  });
  registry.handle("show-desktop-notification", (_sender, request: DesktopNotificationRequest) =>
    showOverlayToast({ ...request, message: request.message ?? request.body }),
  );
  registry.on("overlay-waveform-level", (_sender, { level }) => applyOverlayWaveformLevel(level));
  registry.handle("overlay-dispatch-action", (_sender, action) => dispatchOverlayAction(action));
  registry.handle("overlay-get-style", getOverlayConfig);
  registry.on("overlay-renderer-ready", () => {
    ctx.onOverlayRendererReady();
    reportPageReady("overlay");
    refreshOverlayState();
  });
  registry.on("overlay-report-paint", (_sender, paint) => {
    const result = markOverlayStatePainted(paint);
    if (!result.accepted) return;
    // A recovery may reuse a load that was already under way; the page then never says "ready" again.
    reportPageReady("overlay");
    if (result.firstPaint) ctx.onOverlayFirstPaint({ sequence: paint.sequence });
  });
}

function registerPointerChannels(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.on("overlay-input-health", (_sender, report) =>
    console.info("[overlay-input-health]", JSON.stringify(report)),
  );
  registry.on("overlay-report-interaction-region", (_sender, region) =>
    reportOverlayInteractionRegion(region),
  );
  registry.on("overlay-drag-start", beginOverlayManualDrag);
  registry.on("overlay-set-position", (_sender, { x, y }) => moveOverlayTo(x, y));
  registry.on("overlay-drag-end", () => {
    if (finishOverlayManualDrag()) persistFixedOverlayPositionMode(ctx);
  });
  registry.on("overlay-set-size", (_sender, { size }) => resizeOverlaySize(size));
  registry.on("overlay-resize-end", (_sender, { size }) =>
    persistOverlaySize(ctx, resizeOverlaySize(size, { persist: true })),
  );
}

function registerPreviewChannels(registry: IpcRegistry): void {
  registry.on("overlay-preview-set-temporary-mode", (_sender, { mode }) =>
    setOverlayPreviewTemporaryMode(mode),
  );
  registry.on("overlay-preview-report-content-height", (_sender, report) =>
    reportOverlayPreviewContentHeight(report),
  );
  registry.on("overlay-preview-report-paint", (_sender, paint) =>
    markOverlayPreviewStatePainted(paint),
  );
}
