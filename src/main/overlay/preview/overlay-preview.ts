/*
 * Shows, places and hides the window with the live transcript beside the pill. Each sync builds a
 * numbered payload, sends it to the page and places the card; a card not yet revealed waits for
 * the page to report that it has painted. If that report stays away, a timeout asks for the page
 * to be reloaded. One object holds what belongs to the current recording, another what has been
 * done to the window, and a new mode or content height runs the sync again.
 */
import { type BrowserWindow, screen } from "electron";
import {
  getOverlayPreviewBounds,
  type Rectangle,
} from "../../../shared/overlay/overlay-geometry.ts";
import type {
  OverlayPaintAck,
  OverlayPayload,
  OverlayPreviewPresentationMode,
  OverlayPreviewState,
} from "../../../shared/overlay/overlay-payload.ts";
import type { OverlayPhase } from "../../../shared/overlay/overlay-session.ts";
import { OVERLAY_LIFECYCLE_TIMING } from "../../surfaces/overlay-lifecycle-timing.ts";
import { getRendererSupervisor } from "../../surfaces/surface-recovery.ts";
import { getLiveWindow, sendToSurface } from "../../surfaces/window-state.ts";
import { placeCard, setClickThrough } from "../card-window.ts";
import type { OverlayPaintResult } from "../overlay-presentation.ts";
import {
  buildOverlayPayload,
  getOverlayGeometry,
  getOverlayWindow,
  getPreviewWindow,
  overlayState,
} from "../overlay-state.ts";
import { bringOverlayToFront, keepOnOverlayLevel } from "../overlay-window-level.ts";
import {
  isSameRectangle,
  OVERLAY_EDGE_PAD_X,
  OVERLAY_EDGE_PAD_Y,
} from "../overlay-window-policy.ts";
import { logOverlayDiagnostic } from "../window-diagnostics.ts";
import {
  buildOverlayPreviewPayload,
  normalizeOverlayPreviewContentHeightReport,
  shouldResetOverlayPreviewRecordingState,
} from "./overlay-preview-policy.ts";

/**
 * On Windows and macOS a hidden window may not paint, so there the card stays shown, invisible at
 * opacity 0, and is revealed by its opacity.
 */
export const OVERLAY_PREVIEW_USES_OPACITY_GATE =
  process.platform === "win32" || process.platform === "darwin";

const { previewPaintTimeoutMs } = OVERLAY_LIFECYCLE_TIMING;

/**
 * When the next recording begins, sessionSequence goes up by one and the other two are cleared.
 */
const recording = {
  sessionSequence: 0,
  temporaryMode: null as OverlayPreviewPresentationMode | null,
  measuredContentHeight: 0,
};

/**
 * The bounds are the last ones asked for, not what the window reports. The revealed flag counts
 * just where the opacity gate is used, and the timer runs while a show waits for its paint.
 */
const card = {
  appliedBounds: null as Rectangle | null,
  revealed: false,
  showTimer: null as NodeJS.Timeout | null,
};
let lastDiagnosticKey = "";

/**
 * After this the next sync places and reveals the card from the start, and the old timer can no
 * longer ask for a reload.
 */
export function forgetPreviewCard(): void {
  clearPendingShow();
  Object.assign(card, { appliedBounds: null, revealed: false });
}

export function clearPreviewTemporaryMode(): void {
  recording.temporaryMode = null;
}

export function followPreviewRecording(previousPhase: OverlayPhase, nextPhase: OverlayPhase): void {
  if (!shouldResetOverlayPreviewRecordingState(previousPhase, nextPhase)) return;
  recording.sessionSequence += 1;
  recording.temporaryMode = null;
  recording.measuredContentHeight = 0;
}

/**
 * Takes the next preview sequence number with each call. Height reports are checked against the
 * current number, so one that answers an earlier payload is refused.
 */
function getOverlayPreviewPayload(payload: OverlayPayload): OverlayPreviewState {
  const { presentation, config } = overlayState;
  return buildOverlayPreviewPayload(payload, {
    generation: presentation.getGeneration("preview"),
    liveTranscriptPreviewMode: config.liveTranscriptPreviewMode,
    temporaryPresentationMode: recording.temporaryMode,
    geometry: getOverlayGeometry(),
    sequence: presentation.nextPreviewSequence(),
    sessionSequence: recording.sessionSequence,
  });
}

/**
 * Behind the opacity gate the window counts as visible even at opacity 0, so there only the flag
 * can tell.
 */
const isRevealed = (): boolean =>
  OVERLAY_PREVIEW_USES_OPACITY_GATE ? card.revealed : (getPreviewWindow()?.isVisible() ?? false);

function getVisiblePanelBounds(): Rectangle | null {
  const panel = getLiveWindow("copilot-panel");
  return panel?.isVisible() && !panel.isMinimized() ? panel.getBounds() : null;
}

/** Where the live transcript stands beside a pill in that place. */
export function placePreview(
  overlayBounds: Rectangle,
  presentationMode: OverlayPreviewPresentationMode,
): Rectangle {
  const geometry = getOverlayGeometry();
  const { workArea } = screen.getDisplayMatching(overlayBounds);
  // The anchor is the bottom strip of the pill's window, as high as the compact transcription. A
  // window at y 900 with height 60 and a compact height of 40 gives a bottom of 960 and a top of
  // 920.
  const anchorBottom = overlayBounds.y + overlayBounds.height;
  return getOverlayPreviewBounds({
    baseSize: geometry.livePreview,
    presentationMode,
    measuredContentHeight: recording.measuredContentHeight,
    workArea,
    anchorCenterX: overlayBounds.x + overlayBounds.width / 2,
    anchorTop: anchorBottom - geometry.compactTranscription.height,
    anchorBottom,
    gap: Math.max(1, Math.round(geometry.scale)),
    edgePaddingX: OVERLAY_EDGE_PAD_X,
    edgePaddingY: OVERLAY_EDGE_PAD_Y,
    neighbour: getVisiblePanelBounds(),
  });
}

function applyBounds(window: BrowserWindow, bounds: Rectangle): void {
  // Text arrives far more often than the place changes, so an unchanged place is not applied
  // again. Hiding clears the remembered bounds, and the next showing places the card anew.
  if (isSameRectangle(bounds, card.appliedBounds)) return;
  card.appliedBounds = bounds;
  placeCard(window, bounds);
}

export function syncOverlayPreviewWindow(payload: OverlayPayload = buildOverlayPayload()): void {
  const preview = getOverlayPreviewPayload(payload);
  const window = getPreviewWindow();
  if (!window) return;
  const overlay = getOverlayWindow();
  // The page gets the state even when the card goes away. Hiding also drops a pending show, so a
  // late paint cannot bring the card back.
  if (!preview.visible || !overlay?.isVisible()) {
    sendToSurface("overlay-preview", "overlay-preview-state", preview);
    hideOverlayPreviewWindow();
    return;
  }

  const bounds = placePreview(overlay.getBounds(), preview.presentationMode);
  // Until here the payload carries the base size; the page must get the size of the placed card,
  // so this comes before sending.
  preview.size = { width: bounds.width, height: bounds.height };
  logPreviewSync(preview, window);
  sendToSurface("overlay-preview", "overlay-preview-state", preview);
  applyBounds(window, bounds);
  // A card already in view needs no wait for a paint.
  if (isRevealed()) return;

  overlayState.presentation.requestShow("preview", preview.sequence);
  // Further syncs during the wait keep the running timer, so a stream of new text cannot push the
  // timeout back.
  card.showTimer ??= setTimeout(giveUpShowing, getPaintTimeoutMs()).unref();
  showOverlayPreviewWindowIfReady();
  bringOverlayToFront();
}

function logPreviewSync(preview: OverlayPreviewState, window: BrowserWindow): void {
  const { visible, mode, presentationMode, sourceSequence, size } = preview;
  // The length only: the text is what the user says.
  const textLength = preview.text.length;
  // Neither the text nor sourceSequence is part of the key, so payloads that differ in nothing
  // else are logged once.
  const key = JSON.stringify([visible, mode, presentationMode, textLength, size]);
  if (key === lastDiagnosticKey) return;
  lastDiagnosticKey = key;
  logOverlayDiagnostic("preview-sync", {
    preview: { visible, mode, presentationMode, textLength, sourceSequence },
    window: { exists: true, visible: window.isVisible(), bounds: window.getBounds() },
  });
}

function showOverlayPreviewWindowIfReady(): void {
  const window = getPreviewWindow();
  const { pendingShowSequence, lastPaintedSequence } =
    overlayState.presentation.snapshot("preview");
  // Zero means that no show is waiting. With 7 awaited, a paint of 6 leaves the card hidden, while
  // 7 or 8 reveals it.
  if (!window || pendingShowSequence === 0 || lastPaintedSequence < pendingShowSequence) return;
  clearPendingShow();
  if (!isRevealed()) {
    if (OVERLAY_PREVIEW_USES_OPACITY_GATE) {
      // Puts the window up at opacity 0 if it is not up yet; the next line then makes it visible.
      ensureOverlayPreviewWindowComposed();
      window.setOpacity(1);
      card.revealed = true;
    } else {
      keepOnOverlayLevel(window);
      window.showInactive();
    }
    // The card takes the mouse only once it is in view. Hiding reverses this, because at opacity 0
    // the window still lies there and would catch clicks meant for what is below.
    setOverlayPreviewMousePassthrough(false);
  }
  bringOverlayToFront();
}

/** Lets the system draw the card, still invisible, so that its page paints and says so. */
export function ensureOverlayPreviewWindowComposed(): void {
  const window = getPreviewWindow();
  if (!window || !OVERLAY_PREVIEW_USES_OPACITY_GATE) return;
  // Only for a window that is not up: opacity 0 on a revealed card would make it vanish while the
  // flag still says revealed.
  if (!window.isVisible()) {
    window.setOpacity(0);
    keepOnOverlayLevel(window);
    window.showInactive();
  }
  bringOverlayToFront();
}

/**
 * Timer and awaited sequence go together: a sequence left behind would let a later paint reveal a
 * card that was hidden meanwhile.
 */
function clearPendingShow(): void {
  if (card.showTimer) clearTimeout(card.showTimer);
  card.showTimer = null;
  overlayState.presentation.clearPendingShow("preview");
}

const getPaintTimeoutMs = (): number =>
  overlayState.presentation.getPaintTimeoutMs("preview", previewPaintTimeoutMs);

/**
 * Emptying the timer's slot first lets the next sync start a new timeout. The card stays hidden,
 * and the awaited sequence is not cleared here.
 */
function giveUpShowing(): void {
  card.showTimer = null;
  const { pendingShowSequence, lastPaintedSequence } =
    overlayState.presentation.snapshot("preview");
  if (pendingShowSequence === 0) return;
  logOverlayDiagnostic("preview-paint-timeout-kept-hidden", {
    pendingShowSequence,
    lastPaintedSequence,
    timeoutMs: getPaintTimeoutMs(),
  });
  void getRendererSupervisor("overlay-preview").recover("preview-paint-timeout", {
    forceReload: true,
  });
}

export function hideOverlayPreviewWindow(): void {
  const window = getPreviewWindow();
  if (!window) return;
  clearPendingShow();
  setOverlayPreviewMousePassthrough(true);
  // The system moves the windows of a display that goes away.
  card.appliedBounds = null;
  if (OVERLAY_PREVIEW_USES_OPACITY_GATE) {
    if (card.revealed) window.setOpacity(0);
    card.revealed = false;
  } else if (window.isVisible()) {
    window.hide();
  }
}

export function setOverlayPreviewMousePassthrough(enabled: boolean): void {
  const window = getPreviewWindow();
  if (window) setClickThrough(window, enabled);
}

export function markOverlayPreviewStatePainted(paint: OverlayPaintAck): OverlayPaintResult {
  const result = overlayState.presentation.markPainted("preview", paint);
  // A refused paint neither marks the page stable nor reveals the card.
  if (result.accepted) {
    getRendererSupervisor("overlay-preview").markStable();
    showOverlayPreviewWindowIfReady();
  }
  return result;
}

/** The user's own choice for this recording. */
export function setOverlayPreviewTemporaryMode(mode: unknown): boolean {
  const { phase } = overlayState.indicator;
  const isShown = phase === "recording" || phase === "processing";
  if (!isShown || overlayState.config.liveTranscriptPreviewMode === "off") return false;
  if (mode !== "compact" && mode !== "full") return false;
  // Repeating the same choice is accepted, but needs no new sync.
  if (mode !== recording.temporaryMode) {
    recording.temporaryMode = mode;
    syncOverlayPreviewWindow();
  }
  return true;
}

export function reportOverlayPreviewContentHeight(report: {
  sequence: number;
  height: number;
}): boolean {
  const height = normalizeOverlayPreviewContentHeightReport(
    report,
    overlayState.presentation.getPreviewSequence(),
  );
  if (height === null) return false;
  // This comparison ends a loop: a new height causes a sync, the sync sends a new payload, and the
  // page may answer with another report. Once the height stands still, nothing more is sent.
  if (height !== recording.measuredContentHeight) {
    recording.measuredContentHeight = height;
    syncOverlayPreviewWindow();
  }
  return true;
}
