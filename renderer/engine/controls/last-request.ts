import { awaitWithTimeout } from "../await-with-timeout.ts";
import { showRuntimeToast } from "../pill/toasts.ts";
import { onRecordingEnd, state } from "../state/runtime-state.ts";

/** Nobody speaks as soon as that after a press, so a recording that begins then misses no word. */
const PATIENCE_MS = 300;

/** From the stop to the end of a request nobody is heard. */
export function isLastRequestUnfinished(): boolean {
  return state.isProcessing || state.pendingStopRequestedAtMs !== null;
}

/** It may only have to be put away. */
export async function waitForLastRequest(): Promise<void> {
  if (!isLastRequestUnfinished()) return;
  const end = Promise.withResolvers<unknown>();
  const unsubscribe = onRecordingEnd(end.resolve);
  await awaitWithTimeout(end.promise, PATIENCE_MS, null);
  unsubscribe();
}

export function tellOfUnheardWords(): void {
  showRuntimeToast({
    title: "You were not heard",
    message: "Tovrin was still busy with your last words. Please say it again.",
    variant: "warning",
    dedupeKey: "recording:unheard_words",
    cooldownMs: 0,
  });
}
