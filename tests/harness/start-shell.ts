/*
 * Starts an application folder under the development shell as a child process and returns a handle
 * to watch it, call into it and end it. Both output streams feed one array of lines, which
 * `waitForLine` polls through `waitFor` and `stop` searches for private texts at the end. Calls on
 * `shell` travel over the IPC channel and are matched to their replies by number. `stop` belongs
 * at the end of each run: it ends the process, looks through `/proc` for what is left of it and
 * removes the home folder unless the caller gave one.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { HookReply, HookRequest, TestHooks } from "../../dev/shell/test-hooks.ts";
import { findLeaks } from "./private-texts.ts";

const ROOT = join(import.meta.dirname, "../..");
const QUIT_TIMEOUT_MS = 10_000;
const LEFTOVER_GRACE_MS = 3000;
/** Whoever waits goes on at once. This only ends a wait that is in vain, however busy the machine. */
const DEFAULT_WAIT_MS = 60_000;

/**
 * Every hook answers with a promise here, since it runs in another process. `Awaited` keeps a hook
 * that is asynchronous already from becoming a promise of a promise.
 */
type Remote<Hooks> = {
  [Name in keyof Hooks]: Hooks[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never;
};

export interface ShellOptions {
  env?: Readonly<Record<string, string>>;
  args?: readonly string[];
  /** Keeps the home folder of an earlier run; by default each run gets a new one. */
  home?: string;
  /** A WAV file that the pages hear. */
  microphone?: string;
  /** What the application takes this machine for. */
  platform?: "win32";
}

export interface ShellRun {
  readonly process: ChildProcess;
  readonly home: string;
  /** What the application has printed so far. */
  readonly lines: readonly string[];
  readonly shell: Remote<TestHooks>;
  readonly exited: Promise<number | null>;
  waitForLine(match: string | RegExp, timeoutMs?: number): Promise<string>;
  /** Quits the application; fails when it leaves a process behind or has printed what is private. */
  stop(): Promise<void>;
}

/** Polls until the answer is neither false nor undefined. */
export async function waitFor<Answer>(
  what: string | (() => string),
  ask: () => Answer | Promise<Answer>,
  timeoutMs = DEFAULT_WAIT_MS,
): Promise<Exclude<Answer, false | undefined>> {
  // The deadline is looked at only after an answer, so `ask` runs at least once even with a
  // timeout of 0. An `ask` that never settles is not cut short.
  const deadline = Date.now() + timeoutMs;
  while (true) {
    const answer = await ask();
    // Null, 0 and an empty string are answers too and end the wait. An error thrown by `ask` ends
    // it at once as well, which `waitForLine` makes use of.
    if (answer !== false && answer !== undefined) {
      return answer as Exclude<Answer, false | undefined>;
    }
    if (Date.now() > deadline) {
      // Built only on failure, so that a function can tell how things stand at that moment.
      const missed = typeof what === "string" ? what : what();
      throw new Error(`Waited ${timeoutMs} ms in vain for ${missed}`);
    }
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

/** Processes of one run, also those whose parent has gone: they carry its mark or its folder. */
function findProcesses(marks: readonly string[]): { pid: number; command: string }[] {
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name) && Number(name) !== process.pid)
    .flatMap((pid) => {
      try {
        const command = readFileSync(`/proc/${pid}/cmdline`, "utf8").replaceAll("\0", " ");
        // The environment is inherited, so `SHELL_TEST_RUN` also marks grandchildren that no
        // longer have a parent from this run.
        const all = command + readFileSync(`/proc/${pid}/environ`, "utf8");
        // A process that has ended but was not waited for yet has no command line.
        return command && marks.some((mark) => all.includes(mark))
          ? [{ pid: Number(pid), command: command.slice(0, 120) }]
          : [];
      } catch {
        // A process may end between the listing and the reading, or keep its environment from this
        // user. Either way it is passed over.
        return [];
      }
    });
}

export function startShell(appFolder: string, options: ShellOptions = {}): ShellRun {
  const home = options.home ?? mkdtempSync(join(tmpdir(), "tovrin-test-"));
  const runMark = `SHELL_TEST_RUN=${randomUUID()}`;
  const temporary = join(home, "tmp");
  mkdirSync(temporary, { recursive: true });
  const child = spawn(
    join(ROOT, "node_modules/.bin/node"),
    [join(ROOT, "dev/shell/run.ts"), appFolder, ...(options.args ?? [])],
    {
      cwd: ROOT,
      env: {
        ...process.env,
        HOME: home,
        XDG_CONFIG_HOME: "",
        TMPDIR: temporary,
        SHELL_TEST_RUN: runMark.split("=")[1],
        ...(options.platform ? { SHELL_PLATFORM: options.platform } : {}),
        ...(options.microphone ? { SHELL_MICROPHONE: options.microphone } : {}),
        ...options.env,
      },
      stdio: ["ignore", "pipe", "pipe", "ipc"],
    },
  );
  const exited = new Promise<number | null>((resolve) => child.once("exit", resolve));
  // A process ended by a signal has no exit code, so one of the two alone would not tell.
  const hasEnded = () => child.exitCode !== null || child.signalCode !== null;
  const lines: string[] = [];
  for (const stream of [child.stdout, child.stderr]) {
    if (stream) createInterface(stream).on("line", (line) => lines.push(line));
  }

  // Calls that still wait for their reply, by request number. A reply is taken out before it
  // settles, and one with an unknown number does nothing.
  const replies = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;
  child.on("message", ({ id, result, error }: HookReply) => {
    const reply = replies.get(id);
    replies.delete(id);
    if (error === undefined) reply?.resolve(result);
    else reply?.reject(new Error(error));
  });
  // Without this, a call under way when the application ends would wait forever.
  exited.then(() => {
    for (const reply of replies.values()) reply.reject(new Error("The application has ended."));
  });
  // Any property read here becomes a remote call, even `then`. So hand this object on inside
  // another one, and don't await it by itself.
  const shell = new Proxy({} as Remote<TestHooks>, {
    get:
      (_, name) =>
      (...args: unknown[]) => {
        const reply = Promise.withResolvers<unknown>();
        const request = { id: ++lastId, name, args } as HookRequest;
        replies.set(request.id, reply);
        child.send(request, (error) => error && reply.reject(error));
        return reply.promise;
      },
  });

  const stop = async (): Promise<void> => {
    // After the end of the process no signal is sent and `exited` has settled, so a second `stop`
    // goes straight on to the search for leftovers.
    if (!hasEnded()) child.kill("SIGTERM");
    let late = false;
    const timer = setTimeout(() => {
      // True only if the signal could be sent, so a process that ended just in time doesn't count
      // as late.
      late = child.kill("SIGKILL");
    }, QUIT_TIMEOUT_MS);
    await exited;
    clearTimeout(timer);
    const marks = [runMark, home];
    // Child processes may need a moment longer than their parent. They are looked for every 50 ms,
    // for up to 3 seconds.
    const deadline = Date.now() + LEFTOVER_GRACE_MS;
    let left = findProcesses(marks);
    while (left.length > 0 && Date.now() < deadline) {
      await new Promise((resolve) => setTimeout(resolve, 50));
      left = findProcesses(marks);
    }
    // Leftovers are killed before their folder is removed, and the errors come after both, so that
    // a failed run leaves nothing running for the next. Only the first failure is thrown:
    // leftovers, then lateness, then leaks.
    for (const { pid } of left) process.kill(pid, "SIGKILL");
    if (options.home === undefined) rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    if (left.length > 0) {
      const commands = left.map(({ command }) => command).join("\n  ");
      throw new Error(`The application left processes behind:\n  ${commands}`);
    }
    if (late) throw new Error(`The application did not quit within ${QUIT_TIMEOUT_MS} ms.`);
    const leaks = findLeaks(lines);
    if (leaks.length > 0) {
      throw new Error(`The application printed what is private:\n  ${leaks.join("\n  ")}`);
    }
  };

  return {
    process: child,
    home,
    lines,
    shell,
    exited,
    stop,
    waitForLine: (match, timeoutMs) => {
      const context = () => `the line ${match}; the last were:\n${lines.slice(-15).join("\n")}`;
      // Searches from the first line on: what was printed before the call counts too, and asking
      // twice finds the same line.
      const find = () =>
        lines.find((line) => (match instanceof RegExp ? match.test(line) : line.includes(match)));
      const search = () => {
        const line = find();
        // The line is looked for first, so one printed just before the end is still found. If it
        // is missing, the error spares the caller the rest of the timeout.
        if (line === undefined && hasEnded()) {
          throw new Error(`The application ended before ${context()}`);
        }
        return line;
      };
      return waitFor(context, search, timeoutMs);
    },
  };
}
