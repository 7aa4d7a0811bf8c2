/** How long an answer may pause between two of its pieces. */
const PAUSE_LIMIT_MS = 30_000;

/** Gives a request up when its answer doesn't begin in time, or stops coming. A long one may take its time. */
export function limitSilence(beginLimitMs: number) {
  const silence = new AbortController();
  const giveUp = () => silence.abort(new DOMException("The answer timed out.", "TimeoutError"));
  let timer = setTimeout(giveUp, beginLimitMs);
  return {
    signal: silence.signal,
    hearPiece(): void {
      clearTimeout(timer);
      timer = setTimeout(giveUp, PAUSE_LIMIT_MS);
    },
    end: (): void => clearTimeout(timer),
  };
}
