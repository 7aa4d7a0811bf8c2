import type { OverlayPayload } from "../../shared/overlay/overlay-payload.ts";
import { isClickThrough } from "./card-window.ts";
import { getOverlayWindow, overlayState } from "./overlay-state.ts";

export function getOverlayWindowSnapshot() {
  const window = getOverlayWindow();
  if (!window) return { exists: false } as const;
  const { x, y, width, height } = window.getBounds();
  return {
    exists: true,
    visible: window.isVisible(),
    minimized: window.isMinimized(),
    focused: window.isFocused(),
    mousePassthrough: isClickThrough(window),
    bounds: { x, y, width, height },
  } as const;
}

const isLatched = (payload: OverlayPayload): boolean =>
  payload.overlay !== null && "latched" in payload.overlay && payload.overlay.latched === true;

export function getOverlayPayloadSnapshot(payload: OverlayPayload) {
  return {
    sequence: payload.sequence,
    phase: payload.phase,
    text: payload.text,
    mode: payload.mode,
    processing: payload.phase === "processing",
    latched: isLatched(payload),
  };
}

/** The numbers that decide whether the window may be shown or hidden. */
export function getPaintProgress() {
  const { pendingHideSequence, lastPaintedSequence } =
    overlayState.presentation.snapshot("overlay");
  return { pendingHideSequence, lastPaintedSequence };
}

export function logOverlayDiagnostic(event: string, details: object): void {
  let text = event;
  try {
    text = JSON.stringify({ event, ...details });
  } catch {
    // The name alone still says what happened.
  }
  console.info(`[overlay-diagnostic] ${text}`);
}

let lastEmitKey = "";

/** One line for each new picture, not for each update of it. */
export function logOverlayEmit(payload: OverlayPayload, active: boolean): void {
  const window = getOverlayWindowSnapshot();
  const { phase, mode, processing, latched } = getOverlayPayloadSnapshot(payload);
  const progress = getPaintProgress();
  const key = JSON.stringify({
    active,
    phase,
    mode,
    processing,
    latched,
    pendingHide: progress.pendingHideSequence > 0,
    ...(window.exists ? { visible: window.visible, ...window.bounds } : {}),
  });
  if (key === lastEmitKey) return;
  lastEmitKey = key;
  logOverlayDiagnostic("emit", {
    active,
    payload: getOverlayPayloadSnapshot(payload),
    ...progress,
    window,
  });
}
