import { EventEmitter } from "node:events";
import { PassThrough } from "node:stream";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createNativeGlobalKeyListener, MAX_QUICK_RESTARTS } from "./native-global-key-listener.ts";

vi.mock("electron", () => ({ app: {} }));

class ScriptedProgram extends EventEmitter {
  stdin = new PassThrough();
  stdout = new PassThrough();
  stderr = new PassThrough();
  killed = false;
  kill() {
    this.killed = true;
    queueMicrotask(() => this.emit("exit", null, "SIGTERM"));
    return true;
  }
}

function startListener({ isMissing = (): boolean => false } = {}) {
  const programs: ScriptedProgram[] = [];
  const log: string[] = [];
  const note = (line: string) => log.push(line);
  const listener = createNativeGlobalKeyListener({
    binaryPath: "key-listener",
    logger: { info: note, warn: note },
    spawn: () => {
      if (isMissing()) throw new Error("not found");
      const program = new ScriptedProgram();
      programs.push(program);
      return program as never;
    },
  });
  const keys: unknown[] = [];
  listener.on("keydown", ({ key }) => keys.push(key));
  listener.start();
  const say = async (text: string) => {
    programs.at(-1)?.stdout.write(text);
    await vi.advanceTimersByTimeAsync(0);
  };
  return { listener, programs, log, keys, say };
}

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it("restarts a silent program once, and goes on with one that ends at once, but more seldom", async () => {
  const { listener, programs } = startListener();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(programs.map(({ killed }) => killed)).toEqual([false]);
  await vi.advanceTimersByTimeAsync(1500);
  expect(programs.map(({ killed }) => killed)).toEqual([true, false]);
  const failing = vi.fn();
  listener.on("failing", failing);
  const end = () => programs.at(-1)?.emit("exit", 1, null);
  for (let restart = 1; restart < MAX_QUICK_RESTARTS; restart += 1) {
    end();
    await vi.advanceTimersByTimeAsync(500);
  }
  expect(programs).toHaveLength(1 + MAX_QUICK_RESTARTS);
  expect(failing).not.toHaveBeenCalled();
  end();
  await vi.advanceTimersByTimeAsync(29_000);
  expect(programs).toHaveLength(1 + MAX_QUICK_RESTARTS);
  await vi.advanceTimersByTimeAsync(1000);
  expect(programs).toHaveLength(2 + MAX_QUICK_RESTARTS);
  end();
  expect(failing).toHaveBeenCalledOnce();
});

it("starts without its program, and starts that once it is there", async () => {
  let isMissing = true;
  const { programs } = startListener({ isMissing: () => isMissing });
  isMissing = false;
  await vi.advanceTimersByTimeAsync(500);
  expect(programs).toHaveLength(1);
});

it("skips rubbish without repeating it in the log, and takes any valid line as a sign of life", async () => {
  const { programs, log, keys, say } = startListener();
  await say('secret typed text\n{"type":"key');
  await say('down","key":"A"}\r\n\n');
  expect(keys).toEqual(["A"]);
  expect(log.join()).not.toContain("secret");
  for (let restart = 0; restart < 2 * MAX_QUICK_RESTARTS; restart += 1) {
    await say('{"id":1}\n');
    programs.at(-1)?.emit("exit", 1, null);
    await vi.advanceTimersByTimeAsync(500);
  }
  expect(programs).toHaveLength(1 + 2 * MAX_QUICK_RESTARTS);
});

it("stops for good on a line without an end", async () => {
  const { programs, say } = startListener();
  const line = "x".repeat(4 * 1024 * 1024);
  await say(`${line}\n`);
  expect(programs[0]?.killed).toBe(false);
  await say(`${line}x`);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(programs.map(({ killed }) => killed)).toEqual([true]);
});
