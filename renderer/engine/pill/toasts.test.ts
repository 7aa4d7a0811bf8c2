/*
 * Checks the cooldown of repeated toasts with faked time and a stubbed bridge.
 */
import { expect, it, vi } from "vitest";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import { showRuntimeToast } from "./toasts.ts";

it("holds a repeated toast back until its own time has passed, however often it is asked for", () => {
  vi.useFakeTimers();
  const showDesktopNotification = vi.fn(async () => ({ success: true }));
  vi.stubGlobal("api", { showDesktopNotification } as unknown as PageBridge);
  // Asked at 0, 4, 8, 12 and 16 seconds: the first toast holds the key until 10, the one at 12
  // until 22.
  const shown = [0, 4000, 4000, 4000, 4000].map((waitMs) => {
    vi.advanceTimersByTime(waitMs);
    // Somebody sets the computer's clock back meanwhile.
    if (waitMs > 0) vi.setSystemTime(0);
    return showRuntimeToast({ message: "Sign in", dedupeKey: "sign-in" });
  });
  vi.useRealTimers();
  expect(shown).toEqual([true, false, false, true, false]);
  // A blank message is refused before its key is noted, so it starts no cooldown.
  expect(showRuntimeToast({ message: " ", dedupeKey: "blank" })).toBe(false);
  expect(showRuntimeToast({ message: "Now", dedupeKey: "blank" })).toBe(true);
});
