import { expect, it, vi } from "vitest";
import { normalizeOverlayToastPayload } from "./overlay-toast-payload.ts";
import * as runtime from "./overlay-toast-runtime.ts";

const TOASTS: Record<string, object> = {
  note: { title: "Note" },
  other: { title: "Other" },
  a: { title: "Offline", action: { kind: "retry", requestId: "a" } },
  b: { title: "Busy", action: { kind: "retry", requestId: "b" } },
  c: { title: "Busy", action: { kind: "retry", requestId: "c" } },
  limit: { title: "Account limit", comesBackUntilRead: true },
};

/**
 * What each step leaves on the screen. "speak" and "rest" are the pill. "look" is time enough to read
 * it, and after "read" its time is over.
 */
function play(steps: string): string[] {
  vi.useFakeTimers({ toFake: ["performance"] });
  let state = runtime.createOverlayToastRuntimeState();
  let indicatorActive = false;
  return steps.split(" ").map((step) => {
    const toast = normalizeOverlayToastPayload(TOASTS[step] ?? {});
    if (toast && indicatorActive) state = runtime.queueOverlayToast(state, toast);
    else if (toast) state = runtime.activateOverlayToast(state, toast);
    else if (step === "read") state = runtime.clearActiveOverlayToast(state);
    else if (step === "look") vi.advanceTimersByTime(3000);
    else indicatorActive = step === "speak";
    state = runtime.reconcileOverlayToastForIndicatorState(state, { indicatorActive }).state;
    const { action = null, title = "" } = state.active ?? {};
    return [title, ...(action?.requestIds ?? [action?.requestId ?? []].flat())].join(" ");
  });
}

const ALL = "3 sentences weren't written a b c";
it.each([
  ["what was only noted is gone once somebody speaks", "note speak rest", ["Note", "", ""]],
  ["of notes only the last follows", "speak note other rest read", ["", "", "", "Other", ""]],
  [
    "a failure comes back until it was read",
    "a speak rest read",
    ["Offline a", "", "Offline a", ""],
  ],
  ["one that somebody could read doesn't", "a look speak rest", ["Offline a", "Offline a", "", ""]],
  ["nor after a note", "a look note read", ["Offline a", "Offline a", "Note", ""]],
  [
    "what is still there is told together with the next",
    "a look b",
    ["Offline a", "Offline a", ALL.replace("3", "2").replace(" c", "")],
  ],
  ["failures in a row are told together", "speak a b c rest", ["", "", "", "", ALL]],
  [
    "also when some were seen",
    "a speak b rest c",
    ["Offline a", "", "", ALL.replace("3", "2").replace(" c", ""), ALL],
  ],
  ["one that fails again counts once", "a a", ["Offline a", "Offline a"]],
  [
    "a note comes first, and takes no failure away",
    "a note read read",
    ["Offline a", "Note", "Offline a", ""],
  ],
  [
    "what can't be tried again is told by itself",
    "speak a limit rest read",
    ["", "", "", "Offline a", "Account limit"],
  ],
])("%s", (_rule, steps, shown) => {
  expect(play(steps)).toEqual(shown);
});
