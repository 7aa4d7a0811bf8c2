/*
 * Plays sequences of engine states through followDoneFlash and compares the step it gives for
 * each. The memory returned by one look is handed to the next, so the order of looks within a case
 * matters.
 */
import { expect, it } from "vitest";
import { type DoneFlashMemory, followDoneFlash } from "./done-flash.ts";

type Look = [
  statusState: string,
  lastRequestId: string | null,
  errorMessage?: string,
  wasCancelled?: boolean,
];

function follow(looks: Look[]): string[] {
  // Starts idle with the id "old" and nothing awaited. That is why a lone idle look with "new"
  // gives "keep": no processing came before it.
  let memory: DoneFlashMemory = { statusState: "idle", lastRequestId: "old", isAwaitingId: false };
  return looks.map(([statusState, lastRequestId, errorMessage = "", wasCancelled]) => {
    const seen = { statusState, lastRequestId, errorMessage };
    const [step, next] = followDoneFlash(memory, seen, wasCancelled);
    memory = next;
    return step;
  });
}

it.each<[string, Look[], string[]]>([
  [
    "the id comes with the end",
    [
      ["processing", "old"],
      ["idle", "new"],
      ["idle", "new"],
    ],
    ["hide", "show", "keep"],
  ],
  [
    "the id comes a moment later",
    [
      ["processing", "old"],
      ["idle", "old"],
      ["idle", "old"],
      ["idle", "new"],
    ],
    ["hide", "keep", "keep", "show"],
  ],
  [
    "the request failed, and its entry is saved all the same",
    [
      ["processing", "old"],
      ["idle", "old", "No voice"],
      ["idle", "new", "No voice"],
    ],
    ["hide", "hide", "hide"],
  ],
  [
    "nobody was heard, and its entry is saved all the same",
    [
      ["processing", "old"],
      ["idle", "old", "", true],
      ["idle", "new", "", true],
    ],
    ["hide", "keep", "keep"],
  ],
  [
    "the next recording begins before the id is known",
    [
      ["processing", "old"],
      ["idle", "old"],
      ["recording-dictation", "old"],
      ["idle", "new"],
    ],
    ["hide", "keep", "hide", "keep"],
  ],
  ["an entry is retried without a recording", [["idle", "new"]], ["keep"]],
])("when %s", (_, looks, steps) => {
  // In the late id case, processing hides, two idle looks with "old" keep while the id is awaited,
  // and "new" then shows.
  expect(follow(looks)).toEqual(steps);
});
