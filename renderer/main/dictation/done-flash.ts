import type { DictationUiSnapshot } from "../../../src/shared/engine/engine-state.ts";

type Seen = Pick<DictationUiSnapshot, "statusState" | "lastRequestId" | "errorMessage">;

/** What the last look at the engine left behind. */
export interface DoneFlashMemory {
  statusState: string;
  lastRequestId: string | null;
  /** A request has ended and its id is still to come: it is saved a moment after the end. */
  isAwaitingId: boolean;
}

type DoneFlashStep = "show" | "hide" | "keep";

/** Whether a request has just come to a good end. */
export function followDoneFlash(
  memory: DoneFlashMemory,
  { statusState, lastRequestId, errorMessage }: Seen,
  /** The history keeps an entry of a silence, too. */
  wasCancelled = false,
): [DoneFlashStep, DoneFlashMemory] {
  const hasEnded =
    statusState === "idle" &&
    !errorMessage &&
    (memory.isAwaitingId || memory.statusState === "processing");
  const isDone = hasEnded && !!lastRequestId && lastRequestId !== memory.lastRequestId;
  const step =
    isDone && !wasCancelled ? "show" : statusState !== "idle" || errorMessage ? "hide" : "keep";
  return [step, { statusState, lastRequestId, isAwaitingId: hasEnded && !isDone }];
}
