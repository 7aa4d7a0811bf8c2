import { DOUBLE_CLICK_MS } from "../../../src/shared/double-click.ts";

let endedAtMs = -Infinity;

/**
 * The second press of a double click on "Stop" would begin anew, with an open microphone. Whoever waits for
 * "Start", to do just that, is hardly sooner.
 */
export function pressToggle(isRunning: boolean, press: () => void): void {
  const nowMs = performance.now();
  if (nowMs - endedAtMs < DOUBLE_CLICK_MS) return;
  if (isRunning) endedAtMs = nowMs;
  press();
}
