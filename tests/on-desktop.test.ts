import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, expect, it } from "vitest";
import { waitFor } from "./harness/start-shell.ts";

const ROOT = join(import.meta.dirname, "..");

const folders: string[] = [];
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true });
});

/** Starts Tovrin as on a desktop, with a script in place of the desktop shell's program. */
function startOnDesktop(program: string, env: Record<string, string> = {}) {
  const folder = mkdtempSync(join(tmpdir(), "tovrin-electron-"));
  folders.push(folder);
  writeFileSync(join(folder, "electron"), `#!/bin/sh\n${program}\n`, { mode: 0o755 });
  const starter = spawn(join(ROOT, "node_modules/.bin/node"), ["dev/start/on-desktop.ts"], {
    cwd: ROOT,
    env: { ...process.env, ELECTRON_OVERRIDE_DIST_PATH: folder, ...env },
    // In a group of its own, as in a terminal: Ctrl+C goes to all of it.
    detached: true,
    stdio: ["ignore", "pipe", "pipe"],
  });
  const printed = Promise.all([text(starter.stdout), text(starter.stderr)]);
  return { folder, pressCtrlC: () => process.kill(-(starter.pid ?? 0), "SIGINT"), printed };
}

it("quits at one Ctrl+C in its own time", async () => {
  const { folder, pressCtrlC, printed } = startOnDesktop(`
    signals=0
    trap 'signals=$((signals + 1))' INT
    echo "$@" >"$0.args"
    echo '"stage":"hotkey-ready"'
    while [ $signals = 0 ]; do sleep 0.05; done
    for _ in 1 2 3 4 5 6 7 8 9 10; do sleep 0.05; done
    exit $signals`);
  const file = join(folder, "electron.args");
  const readArguments = () => existsSync(file) && readFileSync(file, "utf8");
  expect(await waitFor("the start", readArguments)).toContain("--ozone-platform=x11");
  await delay(200);
  pressCtrlC();
  expect((await printed)[1]).toContain("Tovrin ended with code 1.");
});

it.each([
  [
    "[1:1:FATAL:setuid_sandbox_host.cc] The SUID sandbox helper binary was found, but is not configured correctly.",
    "sudo chmod 4755",
  ],
  ["[1:1:ERROR:ozone_platform_x11.cc] Missing X server or $DISPLAY", "such as Xfce"],
])("says what helps after %s", async (line, advice) => {
  const { printed } = startOnDesktop(`echo '${line}' >&2; exit 1`);
  expect((await printed)[1]).toContain(advice);
});

it("says before a Wayland session what it lacks", async () => {
  const { printed } = startOnDesktop("exit 0", { XDG_SESSION_TYPE: "wayland" });
  expect((await printed)[0]).toContain("such as Xfce");
});
