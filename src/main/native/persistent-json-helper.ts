import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { isRecord } from "../../shared/value-kinds.ts";
import { createLineReader, MAX_LINE_BYTES } from "./line-reader.ts";

const MAX_PENDING = 128;
const BACKOFF_MS = [250, 1000, 4000, 8000];

const BACKPRESSURE_LOG_INTERVAL_MS = 5000;
const DEFAULT_REQUEST_TIMEOUT_MS = 2000;
const DEFAULT_EXIT_TIMEOUT_MS = 5000;
const MIN_TIMEOUT_MS = 100;
const MAX_STDERR_CHARS = 1024;

export type HelperRecord = Record<string, unknown>;
type HelperLogger = Pick<Console, "debug" | "info" | "warn">;

/** Starts a program without arguments and with all three streams piped. */
export type LaunchProgram = (binaryPath: string) => ChildProcessWithoutNullStreams;

export const launchProgram: LaunchProgram = (binaryPath) =>
  spawn(binaryPath, [], { stdio: ["pipe", "pipe", "pipe"], windowsHide: true });

export type PersistentJsonHelperOptions = {
  /** Begins every id and every message. */
  name: string;
  binaryPath: string | (() => string);
  spawn?: LaunchProgram;
  logger?: HelperLogger;
};

type PendingRequest = {
  resolve: (reply: HelperRecord) => void;
  reject: (error: Error) => void;
  timer: NodeJS.Timeout;
};

/**
 * Owns one long-lived helper program that answers requests line by line. Any failure kills the
 * program and rejects every open request; the next request starts it again, unless it failed so
 * recently that starting is refused for a while.
 */
export class PersistentJsonHelper extends EventEmitter<{
  event: [unknown];
  error: [Error];
  exit: [];
}> {
  proc: ChildProcessWithoutNullStreams | null = null;
  state: "stopped" | "starting" | "running" | "failed" = "stopped";

  readonly #name: string;
  readonly #binaryPath: string | (() => string);
  readonly #launch: LaunchProgram;
  readonly #logger: HelperLogger;
  readonly #pending = new Map<string, PendingRequest>();
  #sequence = 0;
  #restartAttempt = 0;
  #restartTimer: NodeJS.Timeout | null = null;
  #shuttingDown = false;
  #lastBackpressureLogAtMs = 0;

  constructor(options: PersistentJsonHelperOptions) {
    super();
    this.#name = options.name;
    this.#binaryPath = options.binaryPath;
    this.#launch = options.spawn ?? launchProgram;
    this.#logger = options.logger ?? console;
  }

  start(): boolean {
    if (this.#shuttingDown || this.#restartTimer) return false;
    if (this.proc) return true;
    this.state = "starting";
    try {
      const binaryPath =
        typeof this.#binaryPath === "function" ? this.#binaryPath() : this.#binaryPath;
      this.#attach(this.#launch(binaryPath));
    } catch (error) {
      this.#fail(asError(error));
      return false;
    }
    this.state = "running";
    return true;
  }

  async request(
    command: string,
    payload: HelperRecord = {},
    options: { timeoutMs?: number } = {},
  ): Promise<HelperRecord> {
    if (this.#pending.size >= MAX_PENDING) {
      throw new Error(`${this.#name} has too many pending requests.`);
    }
    const proc = this.#startedProcess();
    this.#sequence += 1;
    const id = `${this.#name}-${Date.now()}-${this.#sequence}`;
    const line = this.#encode({ ...payload, id, command });

    return new Promise((resolve, reject) => {
      const timer = setTimeout(
        () => this.#failRequest(id, new Error(`${this.#name} timed out for '${command}'.`), proc),
        atLeastMinimum(options.timeoutMs, DEFAULT_REQUEST_TIMEOUT_MS),
      );
      this.#pending.set(id, { resolve, reject, timer });
      try {
        const tookAll = proc.stdin.write(line, (error) => {
          if (error) this.#failRequest(id, error, proc);
        });
        if (!tookAll) {
          this.#logger.debug(`${this.#name} stdin backpressure; waiting for drain.`);
        }
      } catch (error) {
        this.#failRequest(id, asError(error), proc);
      }
    });
  }

  /** Sends a line that no reply belongs to. False: wait for the input's drain before the next one. */
  write(command: string, payload: HelperRecord = {}): boolean {
    const proc = this.#startedProcess();
    const line = this.#encode({ ...payload, command });
    let tookAll: boolean;
    try {
      tookAll = proc.stdin.write(line, (error) => {
        if (error) this.#failProcess(proc, error);
      });
    } catch (error) {
      this.#failProcess(proc, asError(error));
      throw error;
    }
    if (!tookAll) this.#logBackpressure();
    return tookAll;
  }

  stop(): void {
    this.#shuttingDown = true;
    this.#stopProcess();
  }

  /** Stops the program, which lets go of the files it holds; the next request starts it again. */
  stopForReuse(): void {
    this.#stopProcess();
    this.#shuttingDown = false;
    this.#restartAttempt = 0;
  }

  async stopForReuseAndWait(timeoutMs: number = DEFAULT_EXIT_TIMEOUT_MS): Promise<void> {
    const { proc } = this;
    if (!proc) return this.stopForReuse();
    await new Promise<void>((resolve, reject) => {
      const timer = setTimeout(
        () => reject(new Error(`${this.#name} did not release its model files in time.`)),
        atLeastMinimum(timeoutMs, DEFAULT_EXIT_TIMEOUT_MS),
      );
      proc.once("exit", () => {
        clearTimeout(timer);
        resolve();
      });
      this.stopForReuse();
    });
  }

  /** Also after a stop for good. */
  restart(): boolean {
    this.stopForReuse();
    return this.start();
  }

  #startedProcess(): ChildProcessWithoutNullStreams {
    if (!this.start() || !this.proc?.stdin.writable) {
      throw new Error(`${this.#name} is not running.`);
    }
    return this.proc;
  }

  #encode(record: HelperRecord): string {
    const text = JSON.stringify(record);
    if (Buffer.byteLength(text) > MAX_LINE_BYTES) {
      throw new Error(`${this.#name} request exceeds line limit.`);
    }
    return `${text}\n`;
  }

  #attach(proc: ChildProcessWithoutNullStreams): void {
    this.proc = proc;
    const readLines = createLineReader({
      isHeard: () => this.proc === proc,
      onLine: (line) => this.#handleLine(line),
      onOverlongLine: () => this.#fail(new Error(`${this.#name} response line exceeded limit.`)),
    });
    proc.stdout.on("data", readLines);
    proc.stderr.on("data", (chunk: Buffer) => {
      const text = chunk.toString().slice(0, MAX_STDERR_CHARS).trim();
      if (text) this.#logger.warn(`${this.#name} stderr: ${text}`);
    });
    proc.stdin.on("error", (error) => this.#failProcess(proc, error));
    proc.on("error", (error) => this.#failProcess(proc, error));
    proc.on("exit", (code, signal) => {
      if (this.proc !== proc) return;
      this.#cleanUp(new Error(`${this.#name} stopped.`));
      this.emit("exit");
      this.#fail(new Error(`${this.#name} exited (code=${code}, signal=${signal}).`));
    });
  }

  #handleLine(line: string): void {
    let message: unknown;
    try {
      message = JSON.parse(line);
    } catch {
      this.#fail(new Error(`${this.#name} returned invalid JSON.`));
      return;
    }
    if (!isRecord(message) || typeof message.id !== "string" || !message.id) {
      this.emit("event", message);
      return;
    }
    const request = this.#takePending(message.id);
    if (!request) return;
    this.#restartAttempt = 0;
    if (message.type !== "error") {
      request.resolve(message);
      return;
    }
    const text = typeof message.error === "string" ? message.error : "";
    request.reject(new Error(text || `${this.#name} helper failed.`));
  }

  #takePending(id: string): PendingRequest | undefined {
    const request = this.#pending.get(id);
    this.#pending.delete(id);
    clearTimeout(request?.timer);
    return request;
  }

  #failRequest(id: string, error: Error, proc: ChildProcessWithoutNullStreams): void {
    this.#takePending(id)?.reject(error);
    this.#failProcess(proc, error);
  }

  #failProcess(proc: ChildProcessWithoutNullStreams, error: Error): void {
    if (this.proc === proc) this.#fail(error);
  }

  #fail(error: Error): void {
    this.state = "failed";
    this.#cleanUp(error);
    if (this.listenerCount("error") > 0) this.emit("error", error);
    const delayMs = BACKOFF_MS[this.#restartAttempt];
    if (this.#shuttingDown || delayMs === undefined) return;
    this.#restartAttempt += 1;
    this.#restartTimer = setTimeout(() => {
      this.#restartTimer = null;
    }, delayMs).unref();
  }

  #stopProcess(): void {
    clearTimeout(this.#restartTimer ?? undefined);
    this.#restartTimer = null;
    this.#cleanUp(new Error(`${this.#name} stopped.`));
    this.state = "stopped";
  }

  #cleanUp(error: Error): void {
    const { proc } = this;
    this.proc = null;
    this.#lastBackpressureLogAtMs = 0;
    if (proc && !proc.killed) proc.kill();
    for (const id of [...this.#pending.keys()]) this.#takePending(id)?.reject(error);
  }

  #logBackpressure(): void {
    const now = Date.now();
    if (now - this.#lastBackpressureLogAtMs < BACKPRESSURE_LOG_INTERVAL_MS) return;
    this.#lastBackpressureLogAtMs = now;
    this.#logger.debug(`${this.#name} stdin backpressure; audio queue is waiting for drain.`);
  }
}

function atLeastMinimum(timeoutMs: number | undefined, defaultMs: number): number {
  return Math.max(MIN_TIMEOUT_MS, Number(timeoutMs) || defaultMs);
}

function asError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}
