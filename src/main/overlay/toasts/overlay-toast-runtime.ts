import type { OverlayToast } from "../../../shared/overlay/overlay-toast.ts";

/** One toast on screen, and those that wait for the recording to end. */
interface OverlayToastRuntimeState {
  readonly active: OverlayToast | null;
  /** What happened last. */
  readonly pending: OverlayToast | null;
  /** Texts that aren't where they were meant to be, and whose user has hardly seen that yet. */
  readonly unread: readonly OverlayToast[];
  /** Time left when the countdown started or stopped. */
  readonly remainingMs: number;
  /** By `performance.now()`, and 0 while paused. */
  readonly countdownStartedAtMs: number;
  readonly paused: boolean;
  /** Also under a pointer that stops the countdown. Infinite while its page isn't there. */
  readonly shownAtMs: number;
}

export function createOverlayToastRuntimeState(): OverlayToastRuntimeState {
  return {
    active: null,
    pending: null,
    unread: [],
    remainingMs: 0,
    countdownStartedAtMs: 0,
    paused: false,
    shownAtMs: 0,
  };
}

/** Whoever speaks on later has read the toast, and may have done what it offers. */
const READ_MS = 3000;

export const hasBeenRead = (
  { shownAtMs }: OverlayToastRuntimeState,
  now = performance.now(),
): boolean => now - shownAtMs >= READ_MS;

const getRequestIds = ({ action }: OverlayToast): readonly string[] =>
  action?.kind === "retry" ? (action.requestIds ?? [action.requestId ?? ""]) : [];

/** What has failed, and whose user has hardly seen that yet. */
export function listUnreadFailures(state: OverlayToastRuntimeState): readonly string[] {
  const { active, unread } = state;
  return (active && !hasBeenRead(state) ? [active, ...unread] : unread).flatMap(getRequestIds);
}

/** One toast for both, where it can say and do as much. */
function join(earlier: OverlayToast, later: OverlayToast): OverlayToast | null {
  const before = getRequestIds(earlier);
  const after = getRequestIds(later);
  const requestIds = [...new Set([...before, ...after])];
  if (requestIds.length === 0) return earlier.title === later.title ? later : null;
  if (!later.action || before.length === 0 || after.length === 0) return null;
  if (requestIds.length === 1) return later;
  const title = `${requestIds.length} sentences weren't written`;
  return { ...later, title, action: { ...later.action, requestIds } };
}

/** What else is unread takes part in a toast that is to be shown, or waits on. */
function joinUnread(state: OverlayToastRuntimeState, toast: OverlayToast, now?: number) {
  const { active, unread } = state;
  let joined = toast;
  const others = (active?.comesBackUntilRead ? [active, ...unread] : unread).filter((earlier) => {
    const both = toast.comesBackUntilRead ? join(earlier, joined) : null;
    joined = both ?? joined;
    return both === null && !(earlier === active && hasBeenRead(state, now));
  });
  return { joined, others };
}

export function getOverlayToastRemainingMs(
  state: OverlayToastRuntimeState,
  now = performance.now(),
): number {
  if (!state.active) return 0;
  const elapsedMs = state.paused ? 0 : Math.max(0, now - state.countdownStartedAtMs);
  return Math.max(0, Math.round(state.remainingMs - elapsedMs));
}

export function activateOverlayToast(
  state: OverlayToastRuntimeState,
  toast: OverlayToast,
  now = performance.now(),
): OverlayToastRuntimeState {
  const { joined, others } = joinUnread(state, toast, now);
  return {
    active: joined,
    pending: null,
    unread: others,
    remainingMs: joined.durationMs,
    countdownStartedAtMs: now,
    paused: false,
    shownAtMs: now,
  };
}

export function queueOverlayToast(
  state: OverlayToastRuntimeState,
  toast: OverlayToast,
): OverlayToastRuntimeState {
  if (!toast.comesBackUntilRead) return { ...state, pending: toast };
  const { joined, others } = joinUnread(state, toast);
  return { ...state, unread: [...others, joined] };
}

export function pauseOverlayToast(
  state: OverlayToastRuntimeState,
  now = performance.now(),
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
  now = performance.now(),
): OverlayToastRuntimeState {
  if (!state.active || !state.paused) return state;
  const shownAtMs = Math.min(state.shownAtMs, now);
  return { ...state, countdownStartedAtMs: now, paused: false, shownAtMs };
}

export function clearActiveOverlayToast(state: OverlayToastRuntimeState): OverlayToastRuntimeState {
  const { pending, unread } = state;
  return { ...createOverlayToastRuntimeState(), pending, unread };
}

export function takePendingOverlayToast(state: OverlayToastRuntimeState): {
  state: OverlayToastRuntimeState;
  toast: OverlayToast | null;
} {
  const { pending, unread } = state;
  if (pending) return { state: { ...state, pending: null }, toast: pending };
  return { state: { ...state, unread: unread.slice(1) }, toast: unread[0] ?? null };
}

type OverlayToastTransition = "none" | "discarded-active" | "activated-pending";

/** A recording takes the place of the toast on screen; the waiting ones follow the recording. */
export function reconcileOverlayToastForIndicatorState(
  state: OverlayToastRuntimeState,
  { indicatorActive }: { indicatorActive: boolean },
): { state: OverlayToastRuntimeState; transition: OverlayToastTransition } {
  const { active } = state;
  if (indicatorActive && active) {
    const cleared = clearActiveOverlayToast(state);
    const comesBack = active.comesBackUntilRead && !hasBeenRead(state);
    const unread = comesBack ? [active, ...cleared.unread] : cleared.unread;
    return { state: { ...cleared, unread }, transition: "discarded-active" };
  }
  const waiting = indicatorActive || active ? null : takePendingOverlayToast(state);
  if (!waiting?.toast) return { state, transition: "none" };
  return {
    state: activateOverlayToast(waiting.state, waiting.toast),
    transition: "activated-pending",
  };
}
