import type { OverlayPhase } from "../../src/shared/overlay/overlay-session.ts";

const START_ACK_TIMEOUT_MS = 3000;

export interface StartAckTrackerOptions {
  schedule: (callback: () => void, delayMs: number) => unknown;
  cancel: (timer: unknown) => void;
  /** The start was drawn but never came: draw what was there before. */
  onTimeout: () => void;
}

/** Guards the "Starting..." that the page draws before the engine has heard of the click. */
export function createOverlayStartAckTracker({
  schedule,
  cancel,
  onTimeout,
}: StartAckTrackerOptions) {
  let timer: unknown = null;
  let pending = false;

  function reset(): void {
    if (pending) cancel(timer);
    pending = false;
    timer = null;
  }

  function fail(): void {
    if (!pending) return;
    reset();
    onTimeout();
  }

  return {
    begin(): void {
      reset();
      pending = true;
      timer = schedule(fail, START_ACK_TIMEOUT_MS);
    },
    fail,
    observe(phase: OverlayPhase): { ignore: boolean; acknowledged: boolean } {
      if (!pending) return { ignore: false, acknowledged: false };
      if (phase === "idle") return { ignore: true, acknowledged: false };
      reset();
      const acknowledged = phase === "starting" || phase === "recording" || phase === "processing";
      return { ignore: false, acknowledged };
    },
    dispose: reset,
    isPending: () => pending,
  };
}
