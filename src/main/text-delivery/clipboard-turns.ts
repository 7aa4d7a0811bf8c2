import { setTimeout as delay } from "node:timers/promises";

/** How long a busy program may take to fetch the text that it was told to paste. */
const FETCH_MS = 300;

let lastTurn: Promise<unknown> = Promise.resolve();
let untouchableUntilMs = 0;

/**
 * Whoever writes the clipboard takes a turn. Otherwise one text would be overwritten by the next
 * before it was pasted, and that one stand there twice.
 */
export function takeClipboardTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  const turn = lastTurn.then(async () => {
    const waitMs = Math.min(FETCH_MS, untouchableUntilMs - Date.now());
    if (waitMs > 0) await delay(waitMs);
    return work();
  });
  lastTurn = turn.catch(() => {});
  return turn;
}

/** The keys were just pressed: the text is needed for a moment longer. */
export function keepClipboardForPaste(): void {
  untouchableUntilMs = Date.now() + FETCH_MS;
}
