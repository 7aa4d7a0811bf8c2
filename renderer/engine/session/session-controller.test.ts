import { describe, expect, it } from "vitest";
import type { VoiceSessionPhase } from "../../../src/shared/engine/session-model.ts";
import { createVoiceSessionController } from "./session-controller.ts";

function inPhase(phase: VoiceSessionPhase, revision = 3) {
  const controller = createVoiceSessionController();
  controller.begin({ task: "dictation" });
  for (let changes = 1; changes <= revision; changes += 1) controller.update({ phase });
  return controller;
}

describe("voice session controller", () => {
  // The moves that a completion implies count as changes that nobody saw.
  it.each([
    { phase: "starting", immediate: 4 },
    { phase: "recording", immediate: 7 },
    { phase: "stopping", immediate: 6 },
    { phase: "processing", immediate: 5 },
    { phase: "delivering", immediate: 4 },
  ] as const)("completes from $phase at revision 3", async ({ phase, immediate }) => {
    expect(inPhase(phase).completeSync()?.revision).toBe(immediate);
    expect((await inPhase(phase).complete())?.revision).toBe(4);
  });

  it("refuses a completion that names another session or an older revision", () => {
    const controller = inPhase("processing");
    expect(controller.completeSync({ revision: 2 })).toBeNull();
    expect(controller.completeSync({ sessionId: "other" })).toBeNull();
    expect(controller.getSnapshot()?.revision).toBe(3);
    expect(controller.completeSync({ revision: 3 })).not.toBeNull();
    expect(controller.getSnapshot()).toBeNull();
  });

  it("stops and switches only what records", () => {
    const controller = inPhase("starting");
    expect(controller.stopSync({ intent: "cancel" })?.revision).toBe(3);
    expect(controller.switchModeSync({ task: "copilot" })).toBeNull();
    controller.update({ phase: "recording" });
    expect(controller.switchModeSync({ task: "copilotChat" })).toMatchObject({
      intent: "ask",
      presentation: "panel-only",
    });
    expect(controller.stopSync({ intent: "open_chat" })).toMatchObject({
      phase: "processing",
      stopIntent: "process",
      revision: 7,
    });
  });

  it("drops a queued start that was overtaken, and goes on with the queue after a failure", async () => {
    const controller = createVoiceSessionController();
    const failed = controller.start({ strategy: () => Promise.reject(new Error("no microphone")) });
    const next = controller.start({ task: "copilot" });
    await expect(failed).rejects.toThrow("no microphone");
    expect(controller.getTerminal()).toBeNull();
    expect((await next)?.phase).toBe("recording");

    controller.reset();
    const overtaken = controller.start({
      strategy: async () => {
        controller.completeSync({ status: "cancelled" });
        controller.begin();
        return { transport: "batch" };
      },
    });
    expect(await overtaken).toBeNull();
    expect(controller.getSnapshot()?.phase).toBe("starting");
  });
});
