import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { awaitWithTimeout } from "../../src/shared/await-with-timeout.ts";
import type { Desktop } from "../../tests/harness/desktop.ts";
import { openTerminal } from "../../tests/harness/open-program.ts";

const runCommand = promisify(execFile);

const ANSWER_TIMEOUT_MS = 30_000;

/** A program into which people dictate. */
export interface TextWindow {
  name: string;
  focus(): Promise<void>;
  /** What has come since it was cleared. */
  readText(): Promise<string>;
  clear(): Promise<void>;
}

/** The desktop's text field, which has the keyboard, and a terminal. */
export async function openTextWindows(
  desktop: Desktop,
): Promise<{ windows: readonly [TextWindow, TextWindow]; close(): void }> {
  const env = { ...process.env, ...desktop.env };
  const xdotool = async (...args: string[]) =>
    (await runCommand("xdotool", args, { env, timeout: 10_000 })).stdout.trim();
  const focusOnFront = async () => {
    const id = await xdotool("getwindowfocus");
    return async () => void (await xdotool("windowfocus", id));
  };
  const focusField = await focusOnFront();
  const terminal = openTerminal(desktop);
  const focusTerminal = await focusOnFront();
  await focusField();
  const readField = async () => {
    const answer = await awaitWithTimeout(desktop.readText(), ANSWER_TIMEOUT_MS, null);
    // Chromium pastes for ever when the owner of the clipboard is killed meanwhile.
    if (!answer) throw new Error("The text field's page hangs: this day can't go on.");
    return answer.text;
  };
  let clearedLength = 0;
  return {
    windows: [
      {
        name: "text field",
        focus: focusField,
        readText: readField,
        clear: desktop.clearText,
      },
      {
        name: "terminal",
        focus: focusTerminal,
        // While no key listener runs, the keys that begin a question are its Ctrl+C.
        readText: async () => terminal.readText().slice(clearedLength).replaceAll("\x03", ""),
        clear: async () => {
          clearedLength = terminal.readText().length;
        },
      },
    ],
    close: terminal.close,
  };
}
