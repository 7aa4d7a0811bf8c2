import { beforeEach, describe, expect, it, vi } from "vitest";
import { signedOutAuthState } from "../../../src/shared/cloud/account.ts";
import type { ExecutionSession } from "../../../src/shared/cloud/protocol.ts";
import type { VoiceStartPlan } from "../../../src/shared/voice-capability/voice-start.ts";
import { cancelVoiceSession, resetVoiceSessionLifecycle } from "../session/session-store.ts";
import { state } from "../state/runtime-state.ts";
import { createVoiceRecording } from "../state/voice-recording.ts";
import {
  createVoiceSessionCoordinator,
  createVoiceSessionTransportController,
  shouldUseCloudVoiceTransport,
} from "./choose-route.ts";

const plan = (feature: "dictation" | "copilot", route: "cloud" | "local"): VoiceStartPlan => ({
  ready: true,
  feature,
  intent: feature === "copilot" ? "ask" : "transcribe",
  presentation: feature === "copilot" ? "model-selected" : "paste-only",
  route,
  captureMode: "microphone",
});

const runtimeState = (cloudAccess: boolean, mode: "cloud" | "local") => ({
  authState: {
    ...signedOutAuthState(),
    entitlements: { ...signedOutAuthState().entitlements, cloudAccess },
  },
  config: { routing: { transcription: { mode } } } as typeof state.config,
});

describe("the transport of a start", () => {
  it.each([
    { task: "dictation", cloudAccess: true, routing: "cloud", isCloud: true },
    { task: "dictation", cloudAccess: true, routing: "local", isCloud: false },
    { task: "copilot", cloudAccess: true, routing: "local", isCloud: true },
    { task: "copilot", cloudAccess: false, routing: "cloud", isCloud: false },
    {
      task: "transcription",
      cloudAccess: true,
      routing: "cloud",
      planned: "local",
      isCloud: false,
    },
    { task: "copilotChat", cloudAccess: false, routing: "local", planned: "cloud", isCloud: true },
  ] as const)("$task, cloud access $cloudAccess, routing $routing: cloud $isCloud", (row) => {
    const feature = row.task.startsWith("copilot") ? "copilot" : "dictation";
    const startPlan = "planned" in row ? plan(feature, row.planned) : null;
    const state = runtimeState(row.cloudAccess, row.routing);
    expect(shouldUseCloudVoiceTransport(row.task, state, startPlan)).toBe(row.isCloud);
  });

  it("refuses a plan that was made for something else", () => {
    const state = runtimeState(true, "cloud");
    expect(() =>
      shouldUseCloudVoiceTransport("copilot", state, plan("dictation", "local")),
    ).toThrow("Voice start plan is invalid.");
  });
});

describe("a start", () => {
  const lease = {
    requestId: "voice-prepared",
    sessionPromise: Promise.resolve({} as ExecutionSession),
  };
  const take = vi.fn<() => typeof lease | null>();
  const startLocalRecording = vi.fn();
  const startCloudRecording = vi.fn();
  const createExecutionSession = vi.fn(async () => ({}) as ExecutionSession);
  const coordinator = createVoiceSessionCoordinator({
    transportController: createVoiceSessionTransportController({
      startLocalRecording,
      startCloudRecording,
      createExecutionSession,
      preparedSessionPool: { take },
    }),
  });

  beforeEach(() => {
    vi.resetAllMocks();
    resetVoiceSessionLifecycle();
    Object.assign(state, runtimeState(true, "cloud"));
  });

  it("travels under the id that its prepared session is bound to", async () => {
    take.mockReturnValue(lease);
    const recording = createVoiceRecording({ task: "copilotChat" });
    const view = await coordinator.startSession({ recording });
    expect(take).toHaveBeenCalledWith("transcription");
    expect(view).toMatchObject({ requestId: "voice-prepared", transport: "request" });
    expect(startCloudRecording).toHaveBeenCalledWith({
      recording,
      preparedSessionPromise: lease.sessionPromise,
    });
  });

  it("asks for a session of its own when none is prepared", async () => {
    take.mockReturnValue(null);
    createExecutionSession.mockRejectedValue(new Error("offline"));
    vi.spyOn(console, "warn").mockReturnValue();
    const recording = createVoiceRecording({ task: "dictation" });
    const view = await coordinator.startSession({ recording });
    expect(view?.requestId).toMatch(/^voice-[0-9a-z]+-[0-9a-f-]{36}$/);
    expect(createExecutionSession).toHaveBeenCalledWith({
      task: "dictation",
      traceId: view?.requestId,
      signal: recording.signal,
    });
  });

  it.each(["finishes", "fails"])("that $0 after its cancel comes to nothing", async (ending) => {
    Object.assign(state, runtimeState(false, "local"));
    startLocalRecording.mockImplementation(async () => {
      cancelVoiceSession("Recording canceled during startup.");
      if (ending === "fails") throw new Error("too late");
    });
    const recording = createVoiceRecording({ task: "transcription" });
    expect(await coordinator.startSession({ recording })).toBeNull();
  });
});
