/** Some work knows nothing of a cancel, and may take minutes: it runs on, but nobody waits for it. */
export function untilAborted<Value>(
  work: Promise<Value>,
  signal: AbortSignal,
  createFailure: () => Error,
): Promise<Value> {
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(createFailure());
  if (signal.aborted) abort();
  signal.addEventListener("abort", abort);
  return Promise.race([work, aborted.promise]).finally(() =>
    signal.removeEventListener("abort", abort),
  );
}
