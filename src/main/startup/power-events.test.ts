import { expect, it, vi } from "vitest";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { windowState } from "../surfaces/window-state.ts";
import { createPowerEvents } from "./power-events.ts";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
const recoverRendererWindowsAfterWake = vi.hoisted(() => vi.fn());
vi.mock("../surfaces/surface-recovery.ts", () => ({ recoverRendererWindowsAfterWake }));
const resetInputState = vi.hoisted(() => vi.fn());
vi.mock("../hotkeys/hotkeys.ts", () => ({ registerHotkey: { resetInputState } }));

it("tells the pages of every wake event, but only after the recovery, even a failed one", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const send = vi.fn();
  const windowOf = (name: string) => ({ name, isDestroyed: () => false }) as never;
  Object.assign(windowState.windows, {
    engine: windowOf("engine"),
    "copilot-panel": windowOf("panel"),
  });
  windowState.registry = { send } as never;
  const events = createPowerEvents({
    liveSettings: { getConfig: () => DEFAULT_CONFIG },
    accountPreferences: { syncSharedPreferencesAfterAuth: async () => {} },
    authManager: { refreshIfNeeded: vi.fn() },
    appUpdater: { handleResume: vi.fn() },
  });

  const recovery = Promise.withResolvers<number>();
  recoverRendererWindowsAfterWake
    .mockImplementationOnce((_type, { onStart }) => {
      onStart();
      return recovery.promise;
    })
    .mockReturnValueOnce(recovery.promise);
  events.handleSuspend();
  const wakes = [
    events.handleWakePowerEvent("resume"),
    events.handleWakePowerEvent("unlock-screen"),
  ];
  expect(resetInputState.mock.calls).toEqual([["wake-recovery:resume"]]);
  expect(send).toHaveBeenCalledTimes(2);
  recovery.reject(new Error("engine is gone"));
  await Promise.all(wakes);

  expect(
    send.mock.calls.map(([target, , { triggeredAtMs: _, ...payload }]) => [target.name, payload]),
  ).toStrictEqual([
    ["engine", { type: "suspend" }],
    ["panel", { type: "suspend" }],
    ["engine", { type: "resume", wakeRecoveryCompleted: true }],
    ["panel", { type: "resume", wakeRecoveryCompleted: true }],
    ["engine", { type: "unlock-screen", wakeRecoveryCompleted: true }],
    ["panel", { type: "unlock-screen", wakeRecoveryCompleted: true }],
  ]);
  expect(warn).toHaveBeenCalledWith("Wake renderer recovery failed:", "engine is gone");
});
