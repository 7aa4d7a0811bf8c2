import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { Readable, Writable } from "node:stream";

export type CdpEvent = { method: string; params: Record<string, unknown> };
type Listener = (event: CdpEvent) => void;

export interface Chromium {
  send<Reply = Record<string, unknown>>(
    method: string,
    params?: object,
    sessionId?: string,
  ): Promise<Reply>;
  /** Events of one page's session, or of the browser itself under the empty name. */
  listen(sessionId: string, listener: Listener): void;
  forget(sessionId: string): void;
  /** Ends the browser, its profile saved, before the next line runs. */
  close(): void;
}

const CLOSE_TIMEOUT_MS = 2000;
const CLOSE_POLL_MS = 10;
const PROFILE_RELEASE_TIMEOUT_MS = 3000;

const FLAGS = [
  "--headless",
  // The superuser gets none, nor does anybody in most containers. Only our own pages open here.
  "--no-sandbox",
  "--remote-debugging-pipe",
  "--no-startup-window",
  "--no-first-run",
  "--no-default-browser-check",
  "--password-store=basic",
  "--disable-extensions",
  "--disable-sync",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-breakpad",
  // Parts of a browser window that nobody sees here; each costs a page of its own.
  "--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,PreloadTopChromeWebUI,InitialWebUI,WebUIReloadButton",
  // Pages built as modules are loaded from files, as the desktop shell allows.
  "--allow-file-access-from-files",
  // Hidden windows go on drawing and keep their timers.
  "--disable-renderer-backgrounding",
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--use-fake-ui-for-media-stream",
  "--autoplay-policy=no-user-gesture-required",
];

export function findChromium(): string {
  const named = process.env.CHROMIUM_PATH;
  const candidates = named
    ? [named]
    : (process.env.PATH ?? "").split(delimiter).map((folder) => join(folder, "chromium"));
  const found = candidates.find((path) => existsSync(path));
  if (!found) {
    throw new Error(
      "Chromium was not found: install the package chromium, or name it in CHROMIUM_PATH.",
    );
  }
  return found;
}

function pause(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}

/**
 * The browser's helpers outlive it for a moment, and one of them still writes what pages stored.
 * An ended child stays listed as a zombie until this process gets round to it.
 */
function isGroupRunning(group: number): boolean {
  return readdirSync("/proc").some((name) => {
    if (!/^\d+$/.test(name)) return false;
    try {
      const stat = readFileSync(`/proc/${name}/stat`, "utf8");
      const [state, , itsGroup] = stat.slice(stat.lastIndexOf(")") + 2).split(" ", 3);
      return Number(itsGroup) === group && state !== "Z";
    } catch {
      return false;
    }
  });
}

/** A browser that is still closing would take the new start for its own and end it. */
async function waitForProfile(profileFolder: string): Promise<void> {
  const deadline = Date.now() + PROFILE_RELEASE_TIMEOUT_MS;
  while (true) {
    let owner = 0;
    try {
      owner = Number(readlinkSync(join(profileFolder, "SingletonLock")).split("-").pop());
      if (!readFileSync(`/proc/${owner}/cmdline`, "utf8").includes(profileFolder)) return;
    } catch {
      return;
    }
    if (Date.now() > deadline) process.kill(owner, "SIGKILL");
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

export async function startChromium(
  profileFolder: string,
  flags: readonly string[],
): Promise<Chromium> {
  mkdirSync(profileFolder, { recursive: true });
  await waitForProfile(profileFolder);
  const microphone = process.env.SHELL_MICROPHONE;
  const child: ChildProcess = spawn(
    findChromium(),
    [
      ...FLAGS,
      ...(process.env.SHELL_REAL_SOUND ? [] : ["--use-fake-device-for-media-stream"]),
      ...(microphone ? [`--use-file-for-fake-audio-capture=${microphone}`] : []),
      ...(process.env.SHELL_DEBUG_PORT ? ["--remote-debugging-port=0"] : []),
      `--user-data-dir=${profileFolder}`,
      ...flags,
    ],
    // Its own process group: Ctrl+C is for the application, which then closes the browser.
    { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"], detached: true },
  );
  const [, , , input, output] = child.stdio as unknown as [null, null, null, Writable, Readable];

  const waiting = new Map<number, PromiseWithResolvers<never> & { method: string }>();
  const listeners = new Map<string, Listener>();
  let lastId = 0;
  let closed = false;

  const receive = (text: string): void => {
    const message = JSON.parse(text);
    if (!message.id) {
      listeners.get(message.sessionId ?? "")?.(message);
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) request?.reject(new Error(`${request.method}: ${message.error.message}`));
    else request?.resolve(message.result as never);
  };

  let parts: Buffer[] = [];
  output.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      const text = Buffer.concat(parts).toString("utf8");
      parts = [];
      start = end + 1;
      receive(text);
    }
    parts.push(chunk.subarray(start));
  });

  const close = (): void => {
    if (closed) return;
    closed = true;
    for (const request of waiting.values()) request.reject(new Error("Chromium has ended."));
    waiting.clear();
  };
  child.once("error", close);
  child.once("exit", close);
  input.on("error", close);
  output.on("error", close);

  return {
    send(method, params = {}, sessionId) {
      const request = { ...Promise.withResolvers<never>(), method };
      if (closed) {
        request.reject(new Error("Chromium has ended."));
      } else {
        const id = ++lastId;
        waiting.set(id, request);
        input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      }
      return request.promise;
    },
    listen: (sessionId, listener) => void listeners.set(sessionId, listener),
    forget: (sessionId) => void listeners.delete(sessionId),
    close() {
      if (!child.pid || child.exitCode !== null || child.signalCode !== null) return;
      process.kill(child.pid, "SIGTERM");
      const deadline = Date.now() + CLOSE_TIMEOUT_MS;
      while (isGroupRunning(child.pid) && Date.now() < deadline) pause(CLOSE_POLL_MS);
      try {
        process.kill(-child.pid, "SIGKILL");
      } catch {
        // The whole group has gone by itself.
      }
    },
  };
}
