import type {
  OverlayToastRequest,
  OverlayToastResult,
} from "../../../shared/overlay/overlay-toast.ts";
import { isPageReady } from "../../surfaces/page-presence.ts";
import { refreshOverlayState } from "../overlay-draw.ts";
import { holdsToastsBack, overlayState } from "../overlay-state.ts";
import { normalizeOverlayToastPayload } from "./overlay-toast-payload.ts";
import * as runtime from "./overlay-toast-runtime.ts";

let dismissTimer: NodeJS.Timeout | null = null;

export function clearOverlayToastTimer(): void {
  if (dismissTimer) clearTimeout(dismissTimer);
  dismissTimer = null;
}

export function scheduleOverlayToastDismissTimer(): void {
  clearOverlayToastTimer();
  // At a slow start the page comes late, and nobody has read the toast by then.
  if (!isPageReady("overlay")) overlayState.toasts = runtime.pauseOverlayToast(overlayState.toasts);
  if (!overlayState.toasts.active || overlayState.toasts.paused) return;
  const remainingMs = runtime.getOverlayToastRemainingMs(overlayState.toasts);
  if (remainingMs <= 0) dismissOverlayToast();
  else dismissTimer = setTimeout(dismissOverlayToast, remainingMs).unref();
}

/** While a recording is shown, the toast waits for its end. */
export function showOverlayToast(request: OverlayToastRequest): OverlayToastResult {
  const toast = normalizeOverlayToastPayload(request);
  if (!toast) return { success: false, skipped: true, reason: "invalid_payload" };
  if (holdsToastsBack()) {
    overlayState.toasts = runtime.queueOverlayToast(overlayState.toasts, toast);
    return { success: true, queued: true, channel: "overlay-toast-queued" };
  }
  clearOverlayToastTimer();
  overlayState.toasts = runtime.activateOverlayToast(overlayState.toasts, toast);
  scheduleOverlayToastDismissTimer();
  refreshOverlayState();
  return { success: true, queued: false, channel: "overlay-toast" };
}

/** The toast that waited for the end of a recording follows. */
export function dismissOverlayToast(): void {
  clearOverlayToastTimer();
  overlayState.toasts = runtime.clearActiveOverlayToast(overlayState.toasts);
  refreshOverlayState();
  if (holdsToastsBack()) return;
  const { state, toast } = runtime.takePendingOverlayToast(overlayState.toasts);
  overlayState.toasts = state;
  if (toast) showOverlayToast(toast);
}

/** The countdown stands still while the pointer is on the toast, and until its page is there. */
export function setOverlayToastHover(hovered: boolean): boolean {
  if (!isPageReady("overlay")) return false;
  const before = overlayState.toasts;
  const after = hovered ? runtime.pauseOverlayToast(before) : runtime.resumeOverlayToast(before);
  if (after === before) return false;
  overlayState.toasts = after;
  scheduleOverlayToastDismissTimer();
  refreshOverlayState();
  return true;
}
