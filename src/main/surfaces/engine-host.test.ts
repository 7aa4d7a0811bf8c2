import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { EngineStatePatch } from "../../shared/engine/engine-state.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { createEngineHost, type EngineHost } from "./engine-host.ts";
import { reportPageGone, reportPageReady } from "./page-presence.ts";
import { windowState } from "./window-state.ts";

let listeners: Record<string, (...args: unknown[]) => unknown>;
let sent: { channel: string; payload: unknown }[];
let observed: EngineStatePatch[];
let host: EngineHost;

beforeEach(() => {
  vi.useFakeTimers();
  listeners = {};
  sent = [];
  observed = [];
  const liveWindow = { isDestroyed: () => false } as never;
  Object.assign(windowState.windows, { engine: liveWindow, main: liveWindow });
  reportPageReady("engine");
  const install = (channel: string, listener: never) => {
    listeners[channel] = listener;
  };
  windowState.registry = {
    send: (_target: unknown, channel: string, payload: unknown) =>
      sent.push({ channel, payload }) > 0,
  } as never;
  host = createEngineHost({
    registry: { on: install, handle: install } as unknown as IpcRegistry,
    onEngineReady: () => {},
    onStatePatch: (patch) => observed.push(patch),
  });
  listeners["engine-state"]?.({}, {});
});
afterEach(() => {
  vi.useRealTimers();
});

const answer = (result: object) => listeners["engine-command-result"]?.({}, result);

it("matches answers to commands by id, in any order", async () => {
  const { engine } = windowState.windows;
  windowState.windows.engine = null;
  expect(await host.invoke("toggleRecording")).toEqual({
    ok: false,
    error: "The voice engine is starting. Try again in a moment.",
  });
  windowState.windows.engine = engine;
  const first = host.invoke("toggleRecording");
  const second = host.invoke("copyLastTranscription");
  answer({ id: "engine-command-2", ok: false });
  answer({ id: "engine-command-1", ok: true, value: 7 });
  expect(await first).toEqual({ ok: true, value: 7 });
  expect(await second).toEqual({ ok: false, error: "Voice engine command failed." });
});

it("gives up after the command's own time-out, and ignores the late answer", async () => {
  const short = host.invoke("toggleRecording");
  const long = host.invoke("toggleMeeting");
  await vi.advanceTimersByTimeAsync(30_000);
  answer({ id: "engine-command-1", ok: true, value: null });
  expect(await short).toEqual({
    ok: false,
    error: "Voice engine command 'toggleRecording' timed out.",
  });
  answer({ id: "engine-command-2", ok: true, value: null });
  expect(await long).toEqual({ ok: true, value: null });
});

it("fails pending commands, refuses new ones, and forgets the state while the engine restarts", async () => {
  listeners["engine-state"]?.({}, { recording: { isRecording: true }, trace: 1 });
  listeners["engine-state"]?.({}, { trace: 2 });
  expect(host.getState()).toEqual({ recording: { isRecording: true }, trace: 2 });
  expect(host.isBusy()).toBe(true);

  const command = host.invoke("toggleRecording");
  reportPageGone("engine", "closed");
  expect(await command).toEqual({
    ok: false,
    error: "The voice engine restarted (closed). Try again.",
  });
  expect(await host.invoke("toggleRecording")).toMatchObject({ ok: false });
  expect(host.isBusy()).toBe(false);
  expect(observed.at(-1)).toEqual({ reset: true });
  expect(sent.at(-1)).toEqual({ channel: "engine-state-changed", payload: { reset: true } });
});
