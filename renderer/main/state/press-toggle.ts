/** Unsteady hands take up to 0.7 s. Whoever waits for "Start", to begin anew, is hardly sooner. */
const DOUBLE_CLICK_MS = 800;

let endedAtMs = -Infinity;

/** The second press of a double click on "Stop" would begin anew, with an open microphone. */
export function pressToggle(isRunning: boolean, press: () => void): void {
  const nowMs = performance.now();
  if (nowMs - endedAtMs < DOUBLE_CLICK_MS) return;
  if (isRunning) endedAtMs = nowMs;
  press();
}
