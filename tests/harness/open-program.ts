import { execFileSync, spawn } from "node:child_process";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Desktop } from "./desktop.ts";

export interface OpenProgram {
  /** The window that had the keyboard before has it again. */
  close(): void;
}

/** Starts another program on the desktop and gives it the keyboard, once its window is there. */
export function openProgram(
  desktop: Desktop,
  [program = "", ...args]: readonly string[],
  folder: string,
): OpenProgram {
  const env = { ...process.env, ...desktop.env, HOME: folder, LC_ALL: "C.UTF-8" };
  const xdotool = (...command: string[]) =>
    execFileSync("xdotool", command, { env, timeout: 10_000 }).toString().trim();
  const before = xdotool("getwindowfocus");
  const child = spawn(program, args, { cwd: folder, env, stdio: "ignore" });
  const search = ["search", "--sync", "--onlyvisible", "--class", program];
  try {
    xdotool(...search, "windowfocus", "--sync");
  } catch (error) {
    child.kill();
    throw error;
  }
  return {
    close() {
      child.kill();
      xdotool("windowfocus", before);
    },
  };
}

/** A terminal that keeps, letter for letter, what is typed and pasted there. */
export function openTerminal(desktop: Desktop): OpenProgram & { readText(): string } {
  const folder = mkdtempSync(join(desktop.folder, "terminal-"));
  const received = join(folder, "received");
  writeFileSync(received, "");
  const keep = "stty -icanon -echo -isig; exec cat >received";
  const terminal = openProgram(desktop, ["st", "-e", "sh", "-c", keep], folder);
  return { ...terminal, readText: () => readFileSync(received, "utf8") };
}
