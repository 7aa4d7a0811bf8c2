import { prepareNativeContextReader } from "../native/native-context-reader.ts";
import { prepareNativeTextWriter } from "../native/native-text-writer.ts";

const PREPARE_DELAY_MS = 50;

/**
 * Starting a program takes longer than the paste that it is for, so it is done while the text is
 * still on its way.
 */
export function preparePaste(): void {
  if (process.platform === "linux") return;
  // Not at once: a start holds the controller up, and the last words have to get out first.
  setTimeout(() => {
    prepareNativeContextReader("cursor_context");
    prepareNativeTextWriter("paste");
  }, PREPARE_DELAY_MS).unref();
}
