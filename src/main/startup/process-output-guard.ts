const GUARDED = Symbol.for("tovrin.output-error-handler");
/** What Windows calls a broken pipe. */
const WINDOWS_BROKEN_PIPE = -4047;

type Output = Pick<NodeJS.WriteStream, "on"> & { [GUARDED]?: true };

function isBrokenPipeError(error: unknown): boolean {
  const { code, errno } = (error ?? {}) as NodeJS.ErrnoException;
  return code === "EPIPE" || errno === WINDOWS_BROKEN_PIPE;
}

function throwOnNextTurn(error: unknown): void {
  setImmediate(() => {
    throw error;
  });
}

/** Writing a log line to a console that was closed must never end the application. */
export function installProcessOutputErrorHandlers(
  target: { stdout?: Output; stderr?: Output } = process,
  { onUnexpectedError = throwOnNextTurn }: { onUnexpectedError?: (error: unknown) => void } = {},
): { stdout: boolean; stderr: boolean } {
  const guard = (stream: Output | undefined): boolean => {
    if (typeof stream?.on !== "function" || stream[GUARDED]) return false;
    Object.defineProperty(stream, GUARDED, { value: true });
    stream.on("error", (error) => {
      if (!isBrokenPipeError(error)) onUnexpectedError(error);
    });
    return true;
  };
  return { stdout: guard(target.stdout), stderr: guard(target.stderr) };
}
