import { createNotice } from "../../shared/notice.ts";
import type { OverlayPayload } from "../../shared/overlay/overlay-payload.ts";
import { isOverlaySessionVisible } from "../../shared/overlay/overlay-session.ts";
import { sendToSurface } from "../surfaces/window-state.ts";
import { logOverlayEmit } from "./overlay-diagnostics.ts";
import { syncOverlayDisplayLease } from "./overlay-display-lease.ts";
import { syncOverlayMouseEvents } from "./overlay-mouse.ts";
import {
  clearOverlayPendingHideState,
  clearOverlayPendingShowState,
  expectOverlayPaint,
  requestOverlayHide,
  requestOverlayShow,
} from "./overlay-paint-gates.ts";
import { placeOverlayWindow } from "./overlay-placement.ts";
import { syncOverlayPreviewWindow } from "./overlay-preview.ts";
import {
  buildOverlayPayload,
  getOverlayWindow,
  overlayState,
  shouldShowIdleQuickLine,
} from "./overlay-state.ts";
import { buildHiddenOverlayResetPayload } from "./overlay-state-policy.ts";

/** For what follows the pointer while there is something to follow. */
export const overlayDrawn = createNotice<OverlayPayload>("Overlay drawn");

/**
 * Brings the pill, the live transcript and their windows in line with `overlayState`. Whoever
 * changes anything there calls this, and nothing else.
 */
export function refreshOverlayState(): void {
  if (!getOverlayWindow()) return;
  if (!shouldShowIdleQuickLine()) overlayState.idleHovered = false;
  const payload = buildOverlayPayload();
  syncOverlayDisplayLease();
  const active = isOverlaySessionVisible(payload);
  logOverlayEmit(payload, active);
  sendToSurface("copilot-panel", "indicator-state", payload);
  if (active) drawActive(payload);
  else drawHidden();
  overlayDrawn.emit(payload);
}

function drawActive(payload: OverlayPayload): void {
  clearOverlayPendingHideState();
  sendToSurface("overlay", "indicator-state", payload);
  syncOverlayMouseEvents(payload.phase);
  placeOverlayWindow();
  if (getOverlayWindow()?.isVisible()) {
    clearOverlayPendingShowState();
    expectOverlayPaint();
  } else {
    requestOverlayShow(payload.sequence, refreshOverlayState);
  }
  syncOverlayPreviewWindow(payload);
}

function drawHidden(): void {
  clearOverlayPendingShowState();
  const { presentation } = overlayState;
  const reset = buildHiddenOverlayResetPayload(
    presentation.nextOverlaySequence(),
    presentation.getGeneration("overlay"),
  );
  sendToSurface("copilot-panel", "indicator-state", reset);
  sendToSurface("overlay", "indicator-state", reset);
  syncOverlayPreviewWindow(reset);
  syncOverlayMouseEvents(reset.phase);
  if (getOverlayWindow()?.isVisible()) requestOverlayHide(reset);
}
