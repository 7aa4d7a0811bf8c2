import { expect, it, vi } from "vitest";
import type { EngineStatePatch } from "../../../src/shared/engine/engine-state.ts";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import { callEngineCommand, subscribeEngineState } from "./engine-client.ts";

it("follows the engine through a reset, and tells late listeners what is known", async () => {
  let send: (patch: EngineStatePatch) => void = () => {};
  vi.stubGlobal("api", {
    onEngineStateChanged: (listener: typeof send) => {
      send = listener;
    },
    getEngineState: async () => ({ dictation: "old", recording: "idle" }),
    invokeEngine: async () => ({ ok: false, error: "" }),
  } as unknown as PageBridge);
  const first = vi.fn();
  subscribeEngineState(first);
  expect(first).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(first).toHaveBeenCalledOnce());

  send({ reset: true });
  send({ recording: "recording" } as never);
  const late = vi.fn();
  subscribeEngineState(late)();
  expect(late).toHaveBeenCalledExactlyOnceWith({ reset: true, recording: "recording" });
  expect(first).toHaveBeenLastCalledWith({ recording: "recording" });

  await expect(callEngineCommand("toggleMeeting")).rejects.toThrow(
    "Voice engine command 'toggleMeeting' failed.",
  );
});
