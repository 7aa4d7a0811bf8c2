import { execFile, spawn } from "node:child_process";
import { readFileSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { Desktop } from "../../tests/harness/desktop.ts";

const runCommand = promisify(execFile);
const TERMINAL = "st";
/** Whatever is typed or pasted is in the file at once, as it came. */
const KEEP_INPUT = 'stty raw -echo; exec cat >>"$0"';

/** A program into which people dictate. */
export interface TextWindow {
  name: string;
  focus(): Promise<void>;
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
  const kept = join(desktop.folder, "terminal");
  const field = await xdotool("getwindowfocus");
  writeFileSync(kept, "");
  const terminal = spawn(TERMINAL, ["-e", "sh", "-c", KEEP_INPUT, kept], { env, stdio: "ignore" });
  const search = ["search", "--sync", "--onlyvisible", "--class", TERMINAL];
  const terminalId = (await xdotool(...search)).split("\n").at(-1) ?? "";
  const focus = (id: string) => async () => {
    await xdotool("windowfocus", id);
  };
  return {
    windows: [
      {
        name: "text field",
        focus: focus(field),
        readText: async () => (await desktop.readText()).text,
        clear: desktop.clearText,
      },
      {
        name: "terminal",
        focus: focus(terminalId),
        readText: async () => readFileSync(kept, "utf8"),
        clear: async () => truncateSync(kept),
      },
    ],
    close: () => void terminal.kill(),
  };
}
