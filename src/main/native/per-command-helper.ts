import { EventEmitter } from "node:events";
import {
  type HelperExit,
  type HelperLogger,
  type HelperRecord,
  type LaunchProgram,
  PersistentJsonHelper,
  type PersistentJsonHelperOptions,
} from "./persistent-json-helper.ts";

export type PerCommandHelperOptions = {
  name?: string;
  binaryPath?: string | (() => string);
  spawn?: LaunchProgram;
  logger?: HelperLogger;
};

/**
 * A client that runs one process of its program for each command, so that a slow command, or one
 * that gets its process killed, never holds up another.
 */
export class PerCommandHelper extends EventEmitter<{
  event: [unknown];
  error: [Error];
  exit: [HelperExit & { command: string }];
}> {
  readonly name: string;
  readonly #commands: readonly string[];
  readonly #options: PersistentJsonHelperOptions;
  readonly #helpers = new Map<string, PersistentJsonHelper>();

  constructor(
    commands: readonly string[],
    options: PersistentJsonHelperOptions & { name: string },
  ) {
    super();
    this.name = options.name;
    this.#commands = commands;
    this.#options = options;
  }

  getHelper(command: string): PersistentJsonHelper {
    if (!this.#commands.includes(command)) {
      throw new Error(`Unsupported ${this.name} command: ${command}`);
    }
    const existing = this.#helpers.get(command);
    if (existing) return existing;
    const helper = new PersistentJsonHelper({ ...this.#options, name: `${this.name}:${command}` });
    helper.on("error", (error) => {
      if (this.listenerCount("error") > 0) this.emit("error", error);
    });
    helper.on("event", (event) => this.emit("event", event));
    helper.on("exit", (exit) => this.emit("exit", { ...exit, command }));
    this.#helpers.set(command, helper);
    return helper;
  }

  async exec(
    command: string,
    payload: HelperRecord = {},
    options: { timeoutMs?: number } = {},
  ): Promise<HelperRecord> {
    return this.getHelper(command).request(command, payload, options);
  }

  start(): boolean {
    return [...this.#helpers.values()].map((helper) => helper.start()).every(Boolean);
  }

  stop(): void {
    for (const helper of this.#helpers.values()) helper.stop();
    this.#helpers.clear();
  }
}
