import type { IpcMain } from "electron";
import { expect, it, vi } from "vitest";
import { IPC_CONTRACT } from "../../shared/ipc/contract.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import { keyListener } from "../hotkeys/scripted-key-listener.fixture.ts";
import { createLiveSettings } from "../settings/live-settings.ts";
import { createEngineHost } from "../surfaces/engine-host.ts";
import { reportPageGone, reportPageReady } from "../surfaces/page-presence.ts";
import { type ControllerServices, createHandlerContext } from "./create-handler-context.ts";
import { createRegistry, setupIpcHandlers } from "./handlers.ts";

const installed = vi.hoisted(() => new Map<string, (...args: unknown[]) => unknown>());

vi.mock("electron", async () => {
  const shell = await import("../surfaces/fake-shell.fixture.ts");
  const install = (channel: string, listener: (...args: unknown[]) => unknown) =>
    void installed.set(channel, listener);
  const app = Object.assign(shell.app, { getVersion: () => "1.2.3", getName: () => "Tovrin" });
  return { ...shell, app, ipcMain: { handle: install, on: install } as unknown as IpcMain };
});

vi.mock(
  "../hotkeys/native-global-key-listener.ts",
  () => import("../hotkeys/scripted-key-listener.fixture.ts"),
);

const createContext = () =>
  createHandlerContext({
    liveSettings: createLiveSettings(DEFAULT_CONFIG),
    accountPreferences: {},
    authManager: {},
  } as unknown as ControllerServices);

it("answers every channel of the contract", () => {
  const registry = createRegistry();
  createEngineHost({ registry, onEngineReady: () => {} });
  setupIpcHandlers(createContext(), registry);
  const missing = Object.entries(IPC_CONTRACT)
    .filter(([channel, { direction }]) => direction !== "event" && !installed.has(channel))
    .map(([channel]) => channel);
  expect(missing).toEqual([]);
});

it("takes the next press for a new hold when the engine goes in a hands-free recording", () => {
  vi.spyOn(console, "info").mockReturnValue();
  const gestures: unknown[] = [];
  const onStartupHotkey: IpcHandlerContext["onStartupHotkey"] = (trigger) =>
    gestures.push(trigger?.gesture);
  setupIpcHandlers({ ...createContext(), onStartupHotkey }, createRegistry());
  registerHotkey(DEFAULT_CONFIG);
  reportPageReady("engine");
  const tap = (...keys: string[]) => {
    for (const key of keys) keyListener.emit("keydown", { key });
    for (const key of keys) keyListener.emit("keyup", { key });
  };
  tap("Ctrl", "Meta", "Space");
  reportPageGone("engine", "render-process-gone:crashed");
  tap("Ctrl", "Meta");
  registerHotkey.stop();
  expect(gestures).toEqual(["hold-dictation", "latch-dictation", "hold-dictation"]);
});
