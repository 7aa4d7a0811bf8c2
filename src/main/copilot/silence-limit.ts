/** Gives a request up once nothing has come for that long. A long answer may take its time. */
export function limitSilence(limitMs: number) {
  const silence = new AbortController();
  const timer = setTimeout(
    () => silence.abort(new DOMException("The answer timed out.", "TimeoutError")),
    limitMs,
  );
  return {
    signal: silence.signal,
    hearPiece: (): void => void timer.refresh(),
    end: (): void => clearTimeout(timer),
  };
}
