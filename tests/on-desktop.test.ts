import { spawn } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, expect, it } from "vitest";
import { sealToken } from "../dev/cloud/sealed-token.ts";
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

const readOnceWritten = (file: string) =>
  waitFor(file, () => (existsSync(file) && readFileSync(file, "utf8")) || false);

it("quits at one Ctrl+C in its own time", async () => {
  const { folder, pressCtrlC, printed } = startOnDesktop(`
    signals=0
    trap 'signals=$((signals + 1))' INT
    echo "$@" >"$0.args"
    echo '"stage":"hotkey-ready"'
    while [ $signals = 0 ]; do sleep 0.05; done
    for _ in 1 2 3 4 5 6 7 8 9 10; do sleep 0.05; done
    exit $signals`);
  const args = await readOnceWritten(join(folder, "electron.args"));
  expect(args).toContain("--ozone-platform=x11");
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

/** Starts the service over `home`, and asks it for Ann's preferences. */
async function askService(home: string, init: RequestInit = {}) {
  const program = `echo "$TOVRIN_CLOUD_BASE_URL" >"$0.cloud"
    while [ ! -e "$0.end" ]; do sleep 0.05; done`;
  const { folder, printed } = startOnDesktop(program, { XDG_CONFIG_HOME: home });
  const cloud = await readOnceWritten(join(folder, "electron.cloud"));
  const claims = { userId: "ann", issuedAtMs: Date.now(), expiresAtMs: Date.now() + 600_000 };
  const headers = { authorization: `Bearer ${sealToken("api", claims)}` };
  const answer = await fetch(`${cloud.trim()}/v1/preferences`, { headers, ...init });
  writeFileSync(join(folder, "electron.end"), "");
  await printed;
  return answer.json();
}

it("knows its user's words again at the next start", async () => {
  const home = mkdtempSync(join(tmpdir(), "tovrin-home-"));
  folders.push(home);
  const { preferences } = await askService(home);
  preferences.cleanupRules.vocabularyHints = ["Byron"];
  const body = JSON.stringify({ expectedVersion: 0, preferences });
  expect(await askService(home, { method: "PUT", body })).toMatchObject({ success: true });
  expect(await askService(home)).toMatchObject({ version: 1, preferences });
});

it("learns from Tovrin the words that an earlier version of the service forgot", async () => {
  const home = mkdtempSync(join(tmpdir(), "tovrin-home-"));
  folders.push(home);
  const settings = join(home, "Tovrin-Desktop-Dev/config.json");
  const learn = (cleanupRules: object) =>
    writeFileSync(settings, JSON.stringify({ preferencesOwner: "ann", cleanupRules }));
  mkdirSync(dirname(settings));
  learn({ vocabularyHints: ["Ada"] });
  // As while an earlier Tovrin still runs, and learns on.
  await startOnDesktop("exit 0", { XDG_CONFIG_HOME: home }).printed;
  const cleanupRules = { vocabularyHints: ["Ada", "Byron"] };
  learn(cleanupRules);
  expect(await askService(home)).toMatchObject({ preferences: { cleanupRules } });
  // As after a sign-out, which takes them out of the settings.
  rmSync(settings);
  expect(await askService(home)).toMatchObject({ preferences: { cleanupRules } });
});

it("says before a Wayland session what it lacks", async () => {
  const { printed } = startOnDesktop("exit 0", { XDG_SESSION_TYPE: "wayland" });
  expect((await printed)[0]).toContain("such as Xfce");
});
