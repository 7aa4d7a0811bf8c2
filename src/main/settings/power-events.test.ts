import { expect, it, vi } from "vitest";
import { type ControllerState, createControllerState } from "../app/controller-state.ts";
import { createPowerEvents } from "./power-events.ts";

const windows = vi.hoisted(() => ({
  getEngineWindow: () => "engine",
  getPanelWindow: () => "panel",
  positionOverlayWindow: vi.fn(),
  refreshOverlayState: vi.fn(),
  reassertOverlayAfterWake: vi.fn(),
  recoverRendererWindowsAfterWake: vi.fn(),
}));
vi.mock("../windows/window-manager.ts", () => windows);
vi.mock("../overlay/overlay-actions.ts", () => ({}));
vi.mock("../overlay/overlay-state.ts", () => ({}));
const resetInputState = vi.hoisted(() => vi.fn());
vi.mock("../native/hotkeys.ts", () => ({ registerHotkey: { resetInputState } }));

it("tells the pages of every wake event, but only after the recovery, even a failed one", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const send = vi.fn();
  const state = createControllerState();
  state.ipcRegistry = { send } as unknown as ControllerState["ipcRegistry"];
  const events = createPowerEvents(state, { syncSharedPreferencesAfterAuth: async () => {} });

  const recovery = Promise.withResolvers<number>();
  windows.recoverRendererWindowsAfterWake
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
    send.mock.calls.map(([target, , { triggeredAtMs: _, ...payload }]) => [target, payload]),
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
