import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { EventEmitter } from "node:events";
import { app } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { isRecord } from "../../shared/value-kinds.ts";
import { createLineReader } from "../native/line-reader.ts";
import { resolveNativeBinaryPath } from "../native/native-binary-path.ts";
import { type LaunchProgram, launchProgram } from "../native/persistent-json-helper.ts";

const HEARTBEAT_TIMEOUT_MS = 15_000;
/** So often in a row without a sign of life; then there is something that time may mend. */
export const MAX_QUICK_RESTARTS = 8;
const RESTART_DELAY_MS = 500;
const LATE_RESTART_DELAY_MS = 30_000;
const WATCHDOG_PERIOD_MS = 1000;
/** Longer than the program waits for a busy one that it pastes into. */
const ANSWER_TIMEOUT_MS = 12_000;

const IS_VERBOSE = process.env.TOVRIN_VERBOSE_HOTKEY_DIAGNOSTICS === "1";
const DEFAULT_DIAGNOSTIC_EVENTS: readonly unknown[] = [
  "registered_hotkeys",
  "input_state_reset",
  "stale_ctrl_removed",
  "meta_hotkey_match_rejected_stale_ctrl",
  "meta_hotkey_matched",
  "keydown_suppressed",
  "keyup_suppressed",
  "meta_keyup_suppressed_for_cleanup",
  "meta_cleanup_keyup_emit",
];

type ListenerLogger = Pick<Console, "info" | "warn">;
type ListenerRecord = Record<string, unknown>;

type NativeGlobalKeyListenerOptions = {
  logger?: ListenerLogger;
  spawn?: LaunchProgram;
  /** Empty: looked up again at each start. */
  binaryPath?: string;
};

/**
 * Keeps the key-listener program running: it starts it again after an exit, and kills and restarts
 * it after a silence. Every start raises "ready", on which the chords have to be sent again.
 */
export class NativeGlobalKeyListener extends EventEmitter<{
  ready: [];
  keydown: [ListenerRecord];
  keyup: [ListenerRecord];
  error: [Error];
  /** What is pressed and let go from now on until "ready", nobody will tell. */
  lost: [];
  /** It has failed so often that hotkeys can be taken for dead. */
  failing: [];
}> {
  readonly #logger: ListenerLogger;
  readonly #launch: LaunchProgram;
  readonly #binaryPath: string;
  readonly #brokenInputs = new WeakSet<ChildProcessWithoutNullStreams>();
  #proc: ChildProcessWithoutNullStreams | null = null;
  #stopping = false;
  #restartTimer: NodeJS.Timeout | null = null;
  #watchdog: NodeJS.Timeout | null = null;
  #lastActivityAtMs = 0;
  #restartCount = 0;
  #nextCommandId = 1;
  readonly #questions = new Map<unknown, (answer: ListenerRecord | Error) => void>();

  constructor(options: NativeGlobalKeyListenerOptions = {}) {
    super();
    this.#logger = options.logger ?? console;
    this.#launch = options.spawn ?? launchProgram;
    this.#binaryPath = options.binaryPath ?? "";
  }

  start(): void {
    if (this.#proc) return;
    this.#stopping = false;
    this.#trySpawn();
  }

  stop(): void {
    this.#stopping = true;
    clearTimeout(this.#restartTimer ?? undefined);
    this.#restartTimer = null;
    this.#abandonProcess();
  }

  registerHotkeys(hotkeys: readonly { keys: readonly string[] }[]): boolean {
    const chords = hotkeys.map(({ keys }) => keys.join("+")).filter(Boolean);
    if (this.#send({ command: "register_hotkeys", id: this.#nextCommandId++, hotkeys })) {
      this.#info("register_hotkeys", { pid: this.#pid(), hotkeys: chords });
      return true;
    }
    this.#warn("register_failed", { reason: "process_unavailable", hotkeys: chords });
    return false;
  }

  resetInputState(reason: string): boolean {
    if (this.#send({ command: "reset_input_state", id: this.#nextCommandId++, reason })) {
      this.#info("reset_input_state", { pid: this.#pid(), reason });
      return true;
    }
    this.#warn("reset_input_state_failed", { reason: "process_unavailable", resetReason: reason });
    return false;
  }

  /**
   * On Linux the program knows which other one is in front, and presses keys for it. Nothing was done
   * where the answer is empty: it is about to start again.
   */
  ask(command: string, fields: ListenerRecord = {}): Promise<ListenerRecord> {
    const id = this.#nextCommandId++;
    return new Promise((resolve, reject) => {
      const end = (answer: ListenerRecord | Error) => {
        clearTimeout(timer);
        this.#questions.delete(id);
        if (answer instanceof Error) reject(answer);
        else resolve(answer);
      };
      const timeOut = () => end(new Error("The key listener did not answer in time."));
      const timer = setTimeout(timeOut, ANSWER_TIMEOUT_MS);
      this.#questions.set(id, end);
      if (!this.#send({ command, id, ...fields })) end({});
    });
  }

  /** The program may be missing, during an update for example, and then be there again. */
  #trySpawn(): void {
    try {
      this.#spawn();
    } catch (error) {
      this.#warn("start_failed", { message: errorMessage(error) });
      this.#scheduleRestart();
    }
  }

  #spawn(): void {
    const binaryPath = this.#binaryPath || resolveNativeKeyListenerPath();
    this.#lastActivityAtMs = performance.now();
    const proc = this.#launch(binaryPath);
    this.#proc = proc;
    this.#info("spawned", { pid: this.#pid(), binaryPath, restartCount: this.#restartCount });

    const readLines = createLineReader({
      isHeard: () => this.#proc === proc,
      onLine: (line) => this.#handleLine(line),
      onOverlongLine: () => this.stop(),
    });
    proc.stdout.on("data", readLines);
    proc.stderr.on("data", (chunk: Buffer) => {
      const text = chunk.toString().trim();
      if (text) this.#logger.warn(`global-key-listener stderr: ${text}`);
    });
    proc.stdin.on("error", (error) => this.#handleInputFailure(proc, error));
    proc.on("error", (error) => {
      this.#warn("process_error", { pid: proc.pid ?? 0, message: error.message });
      this.#raiseError(error);
    });
    proc.on("exit", (code, signal) => this.#handleExit(proc, code, signal));

    this.#watchdog = setInterval(() => this.#checkActivity(), WATCHDOG_PERIOD_MS).unref();
    this.emit("ready");
  }

  #handleExit(
    proc: ChildProcessWithoutNullStreams,
    code: number | null,
    signal: NodeJS.Signals | null,
  ): void {
    this.#warn("exit", { pid: proc.pid ?? 0, code, signal, stopped: this.#stopping });
    if (this.#proc !== proc) return;
    this.#abandonProcess();
    this.#scheduleRestart();
  }

  #checkActivity(): void {
    const lastActivityAgeMs = Math.round(performance.now() - this.#lastActivityAtMs);
    if (lastActivityAgeMs <= HEARTBEAT_TIMEOUT_MS) return;
    this.#warn("heartbeat_timeout", { pid: this.#pid(), lastActivityAgeMs });
    this.#abandonProcess();
    this.#scheduleRestart();
  }

  #handleInputFailure(
    proc: ChildProcessWithoutNullStreams,
    error: Error & { code?: unknown },
  ): void {
    if (this.#brokenInputs.has(proc)) return;
    this.#brokenInputs.add(proc);
    const current = this.#proc === proc;
    this.#warn("stdin_error", {
      pid: proc.pid ?? 0,
      code: typeof error.code === "string" ? error.code : "",
      message: error.message,
      current,
    });
    if (!current) return;
    this.#abandonProcess();
    this.#scheduleRestart();
  }

  /** Nothing that the process still says or does counts from here on. */
  #abandonProcess(): void {
    clearInterval(this.#watchdog ?? undefined);
    this.#watchdog = null;
    const proc = this.#proc;
    this.#proc = null;
    if (proc && !proc.killed) proc.kill();
    for (const end of [...this.#questions.values()]) end(new Error("The key listener has ended."));
  }

  #scheduleRestart(): void {
    if (this.#stopping || this.#restartTimer) return;
    this.emit("lost");
    this.#restartCount += 1;
    const isQuick = this.#restartCount <= MAX_QUICK_RESTARTS;
    const delayMs = isQuick ? RESTART_DELAY_MS : LATE_RESTART_DELAY_MS;
    this.#info("restart_scheduled", { restartCount: this.#restartCount, delayMs });
    this.#restartTimer = setTimeout(() => {
      this.#restartTimer = null;
      this.#trySpawn();
    }, delayMs).unref();
    if (this.#restartCount === MAX_QUICK_RESTARTS + 1) this.emit("failing");
  }

  #handleLine(line: string): void {
    let message: unknown;
    try {
      message = JSON.parse(line);
    } catch {
      // Never the line itself: it may hold what the user is typing.
      this.#logger.warn(`global-key-listener returned invalid JSON (${line.length} characters).`);
      return;
    }
    this.#lastActivityAtMs = performance.now();
    this.#restartCount = 0;
    if (!isRecord(message)) return;
    const { type } = message;
    if (type === "ack") this.#questions.get(message.id)?.(message);
    if (type === "keydown" || type === "keyup") this.emit(type, message);
    else if (type === "diagnostic") this.#logDiagnostic(message);
    else if (type === "error") {
      const text = typeof message.message === "string" ? message.message : "";
      this.#raiseError(new Error(text || "global-key-listener error"));
    }
  }

  #logDiagnostic({ event, details }: ListenerRecord): void {
    if (!IS_VERBOSE && !DEFAULT_DIAGNOSTIC_EVENTS.includes(event)) return;
    this.#info("native_diagnostic", {
      pid: this.#pid(),
      event: typeof event === "string" ? event : "",
      ...(isRecord(details) ? details : {}),
    });
  }

  #raiseError(error: Error): void {
    if (this.listenerCount("error") > 0) this.emit("error", error);
  }

  #send(command: ListenerRecord): boolean {
    const proc = this.#proc;
    if (!proc?.stdin.writable) return false;
    try {
      proc.stdin.write(`${JSON.stringify(command)}\n`, (error) => {
        if (error) this.#handleInputFailure(proc, error);
      });
      return true;
    } catch (error) {
      this.#handleInputFailure(proc, error instanceof Error ? error : new Error(String(error)));
      return false;
    }
  }

  #pid(): number {
    return this.#proc?.pid ?? 0;
  }

  #info(stage: string, fields: ListenerRecord): void {
    this.#logger.info(`[global-key-listener] ${JSON.stringify({ stage, ...fields })}`);
  }

  #warn(stage: string, fields: ListenerRecord): void {
    this.#logger.warn(`[global-key-listener] ${JSON.stringify({ stage, ...fields })}`);
  }
}

export function createNativeGlobalKeyListener(
  options: NativeGlobalKeyListenerOptions = {},
): NativeGlobalKeyListener {
  return new NativeGlobalKeyListener(options);
}

function resolveNativeKeyListenerPath(): string {
  return resolveNativeBinaryPath("global-key-listener", { isPackaged: app.isPackaged });
}
