import { setTimeout as delay } from "node:timers/promises";

/** How long a busy program, or a busy page in it, may take to fetch the text that it was told to paste. */
const FETCH_MS = 1000;

let lastTurn: Promise<unknown> = Promise.resolve();
let lastFetch: Promise<unknown> = Promise.resolve();
let keptUntilMs = 0;

/** The last text was just pasted: the next one has to wait. */
export const isClipboardKept = (): boolean => performance.now() < keptUntilMs;

export const untilFetched = (): Promise<unknown> => lastFetch;

export const untilClipboardIsFree = (): Promise<unknown> => lastTurn.then(() => lastFetch);

/**
 * Whoever writes the clipboard takes a turn. Otherwise one text would be overwritten by the next
 * before it was pasted, and that one stand there twice.
 */
export function takeClipboardTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  const turn = untilClipboardIsFree().then(work);
  lastTurn = turn.catch(() => {});
  return turn;
}

/** The keys were just pressed: the text is needed for a moment longer. */
export function keepClipboardForPaste(): void {
  lastFetch = delay(FETCH_MS);
  keptUntilMs = performance.now() + FETCH_MS;
}
