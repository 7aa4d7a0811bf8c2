import {
  getRuntimeField,
  subscribeRuntimeState,
} from "../../../src/shared/engine/runtime-adapter.ts";
import { awaitWithTimeout } from "../await-with-timeout.ts";
import { showRuntimeToast } from "../pill/toasts.ts";

/** Nobody speaks as soon as that after a press, so a recording that begins then misses no word. */
const PATIENCE_MS = 300;

/** The last request may only have to be put away. If not, nothing can be recorded yet. */
export async function waitForLastRequest(): Promise<void> {
  if (!getRuntimeField("isProcessing")) return;
  const end = Promise.withResolvers<void>();
  const unsubscribe = subscribeRuntimeState(({ key, value }) => {
    if (key === "isProcessing" && !value) end.resolve();
  });
  await awaitWithTimeout(end.promise, PATIENCE_MS, undefined);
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
