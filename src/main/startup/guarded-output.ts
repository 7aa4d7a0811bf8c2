// The entry module imports this file before anything that could log: writing a line to a console that
// was closed must never end the application.

/** What Windows calls a broken pipe. */
const WINDOWS_BROKEN_PIPE = -4047;

for (const stream of [process.stdout, process.stderr]) {
  stream.on("error", (error: NodeJS.ErrnoException) => {
    if (error.code === "EPIPE" || error.errno === WINDOWS_BROKEN_PIPE) return;
    setImmediate(() => {
      throw error;
    });
  });
}
