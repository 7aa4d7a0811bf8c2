import { createNotice } from "../../shared/notice.ts";
import type { OverlayPayload } from "../../shared/overlay/overlay-payload.ts";
import { isOverlaySessionVisible } from "../../shared/overlay/overlay-session.ts";
import { sendToSurface } from "../surfaces/window-state.ts";
import {
  clearOverlayPendingHideState,
  clearOverlayPendingShowState,
  expectOverlayPaint,
  requestOverlayHide,
  requestOverlayShow,
} from "./overlay-paint-gates.ts";
import {
  buildOverlayPayload,
  getOverlayWindow,
  overlayState,
  shouldShowIdleQuickLine,
} from "./overlay-state.ts";
import { buildHiddenOverlayResetPayload } from "./overlay-state-policy.ts";
import { syncOverlayDisplayLease } from "./placement/overlay-display-lease.ts";
import { placeOverlayWindow } from "./placement/overlay-placement.ts";
import { syncOverlayMouseEvents } from "./pointer/overlay-mouse.ts";
import { closeIdleMiniBar } from "./pointer/pointer-state.ts";
import { syncOverlayPreviewWindow } from "./preview/overlay-preview.ts";
import { logOverlayEmit } from "./window-diagnostics.ts";

// Overlay, pill, mini bar and indicator are one thing: the overlay is the window at the screen's edge,
// in it stands the pill, at rest as the mini bar, and the indicator is the state that it draws.

/** For what follows the pointer while there is something to follow. */
export const overlayDrawn = createNotice<OverlayPayload>("Overlay drawn");

/**
 * Brings the pill, the live transcript and their windows in line with `overlayState`. Whoever
 * changes anything there calls this, and nothing else.
 */
export function refreshOverlayState(): void {
  if (!getOverlayWindow()) return;
  if (!shouldShowIdleQuickLine()) closeIdleMiniBar();
  const payload = buildOverlayPayload();
  syncOverlayDisplayLease();
  const active = isOverlaySessionVisible(payload);
  logOverlayEmit(payload, active);
  sendToSurface("copilot-panel", "indicator-state", payload);
  if (active) drawActive(payload);
  else drawHidden();
  overlayDrawn.emit(payload);
}

let lastPicture = "";

/** What the pill looks like. The words go to the card above it, which has a page of its own. */
function describePicture({ sequence: _, ...payload }: OverlayPayload): string {
  const overlay = {
    ...payload.overlay,
    liveTranscriptPreview: null,
    liveTranscriptPreviewFinal: null,
  };
  return JSON.stringify({ ...payload, overlay });
}

function drawActive(payload: OverlayPayload): void {
  clearOverlayPendingHideState();
  const isVisible = getOverlayWindow()?.isVisible() ?? false;
  const picture = describePicture(payload);
  // Drawing itself anew at every word would cost the pill more than its waveform does.
  const isNews = !isVisible || picture !== lastPicture;
  // Until a page is loaded, the one before it may hear and paint this in its place.
  lastPicture = overlayState.presentation.snapshot("overlay").loaded ? picture : "";
  if (isNews) sendToSurface("overlay", "indicator-state", payload);
  placeOverlayWindow();
  syncOverlayMouseEvents(payload.phase);
  if (isVisible) {
    clearOverlayPendingShowState();
    if (isNews) expectOverlayPaint();
  } else {
    requestOverlayShow(payload.sequence, refreshOverlayState);
  }
  syncOverlayPreviewWindow(payload);
}

function drawHidden(): void {
  lastPicture = "";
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
