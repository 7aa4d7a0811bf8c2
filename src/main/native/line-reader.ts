export const MAX_LINE_BYTES = 4 * 1024 * 1024;
const LINE_FEED = 0x0a;
const CARRIAGE_RETURN = 0x0d;

interface LineReaderOptions {
  /**
   * False once the program was given up: what it still writes, the rest of an over-long line for
   * example, is ignored and can't spoil the first line of the next one.
   */
  isHeard: () => boolean;
  onLine: (line: string) => void;
  onOverlongLine: () => void;
}

/** Cuts what a program writes into its lines, wherever the chunks end. Blank ones don't count. */
export function createLineReader({ isHeard, onLine, onOverlongLine }: LineReaderOptions) {
  let unfinished: Buffer[] = [];
  let unfinishedBytes = 0;
  return (chunk: Buffer): void => {
    let start = 0;
    while (start < chunk.length && isHeard()) {
      const end = findLineEnd(chunk, start);
      unfinished.push(chunk.subarray(start, end));
      unfinishedBytes += end - start;
      start = end + 1;
      if (unfinishedBytes > MAX_LINE_BYTES) {
        onOverlongLine();
      } else if (end < chunk.length) {
        const line = Buffer.concat(unfinished).toString("utf8").trim();
        unfinished = [];
        unfinishedBytes = 0;
        if (line) onLine(line);
      }
    }
  };
}

/** The place of the next line feed or carriage return, or the chunk's length. */
function findLineEnd(chunk: Buffer, start: number): number {
  let end = start;
  while (end < chunk.length && chunk[end] !== LINE_FEED && chunk[end] !== CARRIAGE_RETURN) end += 1;
  return end;
}
