import type { OverlayPositionMode } from "../../shared/overlay/overlay-config.ts";
import type {
  OverlayHiddenPayload,
  OverlayIndicatorPayload,
  OverlayPayload,
} from "../../shared/overlay/overlay-payload.ts";
import {
  createHiddenOverlaySession,
  isOverlaySessionActive,
  type OverlayPhase,
  type OverlaySession,
} from "../../shared/overlay/overlay-session.ts";
import type { OverlayToast } from "../../shared/overlay/overlay-toast.ts";

interface OverlayPayloadInput {
  generation: number;
  sequence: number;
  indicatorState: OverlaySession;
  overlayToastState: OverlayToast | null;
  overlayToastPaused: boolean;
  toastRemainingMs: number;
  idleQuickLineVisible: boolean;
  idleHovered: boolean;
  dictationShortcut: string;
}

export function buildHiddenOverlayResetPayload(
  sequence: number,
  generation: number,
): OverlayPayload & OverlayHiddenPayload {
  return createHiddenOverlaySession(sequence, generation) as OverlayPayload & OverlayHiddenPayload;
}

/** A toast first, then the idle mini bar, then what the engine wants to show. */
export function buildOverlayPayload({
  generation,
  sequence,
  indicatorState,
  overlayToastState,
  overlayToastPaused,
  toastRemainingMs,
  idleQuickLineVisible,
  idleHovered,
  dictationShortcut,
}: OverlayPayloadInput): OverlayPayload {
  const stamp = { generation, sequence };
  if (overlayToastState) {
    const timing = {
      durationMs: overlayToastState.durationMs,
      remainingMs: toastRemainingMs,
      paused: overlayToastPaused,
      updatedAtMs: Date.now(),
    };
    const overlay = { toast: { ...overlayToastState, timing } };
    return { ...stamp, phase: "toast", mode: "none", text: "", overlay };
  }
  if (idleQuickLineVisible) {
    const overlay = { idleHovered, dictationShortcut };
    return { ...stamp, phase: "idle", mode: "none", text: "", overlay };
  }
  if (!isOverlaySessionActive(indicatorState)) {
    return buildHiddenOverlayResetPayload(sequence, generation);
  }
  return { ...(indicatorState as OverlaySession & OverlayIndicatorPayload), ...stamp };
}

/** Only a state that is being processed has a status that may be replaced. */
export function buildIndicatorStatusTextUpdate(
  session: OverlaySession,
  statusText: string,
): OverlaySession | null {
  const text = statusText.trim();
  if (session.phase !== "processing" || !text) return null;
  return { ...session, text, overlay: { ...session.overlay, statusText: text } };
}

type OverlayDisplayLeaseAction = "acquire" | "retain" | "release" | "none";

/** A session, and the toasts that follow it, stay on the display where the session began. */
export function getOverlayDisplayLeaseAction(input: {
  positionMode: OverlayPositionMode;
  phase: OverlayPhase;
  hasActiveToast?: boolean;
  hasPendingToast?: boolean;
  hasLease?: boolean;
}): OverlayDisplayLeaseAction {
  const { positionMode, hasActiveToast = false, hasPendingToast = false, hasLease = false } = input;
  const followsCursor = positionMode === "cursor-display";
  const sessionActive = isOverlaySessionActive(input);
  if (!hasLease) return followsCursor && sessionActive ? "acquire" : "none";
  const isNeeded = sessionActive || hasActiveToast || hasPendingToast;
  return followsCursor && isNeeded ? "retain" : "release";
}
