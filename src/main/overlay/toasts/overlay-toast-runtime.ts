import type { OverlayToast } from "../../../shared/overlay/overlay-toast.ts";

/** One toast on screen and one that waits for the recording to end. */
interface OverlayToastRuntimeState {
  readonly active: OverlayToast | null;
  readonly pending: OverlayToast | null;
  /** Time left when the countdown started or stopped. */
  readonly remainingMs: number;
  /** 0 while paused. */
  readonly countdownStartedAtMs: number;
  readonly paused: boolean;
}

export function createOverlayToastRuntimeState(): OverlayToastRuntimeState {
  return { active: null, pending: null, remainingMs: 0, countdownStartedAtMs: 0, paused: false };
}

export function getOverlayToastRemainingMs(
  state: OverlayToastRuntimeState,
  now = Date.now(),
): number {
  if (!state.active) return 0;
  const elapsedMs = state.paused ? 0 : Math.max(0, now - state.countdownStartedAtMs);
  return Math.max(0, Math.round(state.remainingMs - elapsedMs));
}

export function activateOverlayToast(
  state: OverlayToastRuntimeState,
  toast: OverlayToast,
  now = Date.now(),
): OverlayToastRuntimeState {
  return {
    ...state,
    active: toast,
    pending: null,
    remainingMs: toast.durationMs,
    countdownStartedAtMs: now,
    paused: false,
  };
}

export function queueOverlayToast(
  state: OverlayToastRuntimeState,
  toast: OverlayToast,
): OverlayToastRuntimeState {
  return { ...state, pending: toast };
}

export function pauseOverlayToast(
  state: OverlayToastRuntimeState,
  now = Date.now(),
): OverlayToastRuntimeState {
  if (!state.active || state.paused) return state;
  return {
    ...state,
    remainingMs: getOverlayToastRemainingMs(state, now),
    countdownStartedAtMs: 0,
    paused: true,
  };
}

export function resumeOverlayToast(
  state: OverlayToastRuntimeState,
  now = Date.now(),
): OverlayToastRuntimeState {
  if (!state.active || !state.paused) return state;
  return { ...state, countdownStartedAtMs: now, paused: false };
}

export function clearActiveOverlayToast(state: OverlayToastRuntimeState): OverlayToastRuntimeState {
  return { ...createOverlayToastRuntimeState(), pending: state.pending };
}

export function takePendingOverlayToast(state: OverlayToastRuntimeState): {
  state: OverlayToastRuntimeState;
  toast: OverlayToast | null;
} {
  return { state: { ...state, pending: null }, toast: state.pending };
}

type OverlayToastTransition = "none" | "discarded-active" | "activated-pending";

/** A recording takes the place of the toast on screen; the waiting one follows the recording. */
export function reconcileOverlayToastForIndicatorState(
  state: OverlayToastRuntimeState,
  { indicatorActive }: { indicatorActive: boolean },
): { state: OverlayToastRuntimeState; transition: OverlayToastTransition } {
  if (indicatorActive && state.active) {
    return { state: clearActiveOverlayToast(state), transition: "discarded-active" };
  }
  if (!indicatorActive && !state.active && state.pending) {
    return {
      state: activateOverlayToast(state, state.pending, Date.now()),
      transition: "activated-pending",
    };
  }
  return { state, transition: "none" };
}
