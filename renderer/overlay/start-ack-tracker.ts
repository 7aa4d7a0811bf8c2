import type { OverlayPhase } from "../../src/shared/overlay/overlay-session.ts";

const START_ACK_TIMEOUT_MS = 3000;

/**
 * Guards the "Starting..." that the page draws before the engine has heard of the click. When the
 * start never comes, `restore` draws what was there before.
 */
export function createOverlayStartAckTracker(restore: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function stop(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  function fail(): void {
    if (timer === undefined) return;
    stop();
    restore();
  }

  return {
    begin(): void {
      stop();
      timer = setTimeout(fail, START_ACK_TIMEOUT_MS);
    },
    fail,
    /** Whether a payload of this phase was sent before the start was heard of. */
    isOutdated(phase: OverlayPhase): boolean {
      if (timer === undefined) return false;
      if (phase === "idle") return true;
      stop();
      return false;
    },
    stop,
  };
}
