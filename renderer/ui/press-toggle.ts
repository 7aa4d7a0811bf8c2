import { DOUBLE_CLICK_MS } from "../../src/shared/double-click.ts";

let pressedAtMs = -Infinity;

/**
 * The second press of a double click would end what the first one has begun, or on "Stop" begin anew, with an
 * open microphone. Whoever waits for the button to change, to press it again, is hardly sooner.
 */
export function pressToggle(press: () => void): void {
  const nowMs = performance.now();
  if (nowMs - pressedAtMs < DOUBLE_CLICK_MS) return;
  pressedAtMs = nowMs;
  press();
}
