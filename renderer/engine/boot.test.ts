import { beforeEach, describe, expect, it, vi } from "vitest";
import { signedOutAuthState } from "../../src/shared/cloud/account.ts";
import type {
  EngineCommand,
  EngineCommandResult,
} from "../../src/shared/engine/engine-commands.ts";
import { getRuntimeField, setRuntimeField } from "../../src/shared/engine/runtime-adapter.ts";
import type { PageBridge } from "../../src/shared/ipc/page-bridge.ts";
import { DEFAULT_CONFIG } from "../../src/shared/settings/config-defaults.ts";
import { startVoiceEngine } from "./boot.ts";
import { recordingLifecycle } from "./state/runtime-state.ts";

/** The controller's side of the bridge: it notes what the page says and can speak to it. */
function createController() {
  const said: unknown[][] = [];
  const listeners = new Map<string, (payload: unknown) => unknown>();
  const answers: Record<string, unknown> = {
    getConfig: DEFAULT_CONFIG,
    getRuntimePolicy: {},
    getAuthState: signedOutAuthState(),
    getOverlayTranscriptionImproveEnabled: true,
  };
  const api = new Proxy({} as PageBridge, {
    get: (_target, member: string) => {
      if (member.startsWith("on")) {
        return (listener: (payload: unknown) => unknown) => listeners.set(member, listener);
      }
      if (member in answers) return async () => answers[member];
      return (...args: unknown[]) => void said.push([member, ...args]);
    },
  });
  return { api, said, tell: (event: string, payload: unknown) => listeners.get(event)?.(payload) };
}

const engine = createController();
vi.stubGlobal("api", engine.api);
vi.stubGlobal("addEventListener", vi.fn());

async function command(name: string, args?: unknown): Promise<EngineCommandResult> {
  engine.said.length = 0;
  await engine.tell("onEngineCommand", { id: "command-1", name, args } as EngineCommand);
  const result = engine.said.find(([member]) => member === "sendEngineCommandResult")?.[1];
  return result as EngineCommandResult;
}

describe("engine page", () => {
  beforeEach(() => {
    engine.said.length = 0;
  });

  it("publishes its whole state before it is ready, and changes only afterwards", async () => {
    const started = startVoiceEngine();
    // Somebody chooses another routing while the engine still asks for the settings.
    const newer = { ...DEFAULT_CONFIG };
    engine.tell("onConfigStateChanged", newer);
    await started;
    await Promise.resolve();
    expect(getRuntimeField("config")).toBe(newer);
    const order = engine.said.map(([member]) => member);
    expect(order.slice(order.indexOf("publishEngineState"))).toEqual([
      "publishEngineState",
      "registerRendererHealth",
      "engineReady",
      "publishEngineState",
      "setIndicatorState",
    ]);
    const whole = engine.said.find(([member]) => member === "publishEngineState")?.[1];
    expect(whole).toMatchObject({
      dictation: { statusText: "Idle" },
      recording: { overlayImproveWritingEnabled: true },
      voiceSession: { active: null },
    });
  });

  it("prepares a session for what the next press will start", async () => {
    vi.spyOn(console, "warn").mockReturnValue();
    const account = signedOutAuthState();
    const entitlements = { ...account.entitlements, cloudAccess: true };
    engine.tell("onAuthStateChanged", { ...account, isAuthenticated: true, entitlements });
    await vi.waitFor(() =>
      expect(engine.said).toContainEqual([
        "createExecutionSession",
        expect.objectContaining({ task: "dictation" }),
      ]),
    );
  });

  it("sends one message for everything that changes together", async () => {
    recordingLifecycle.begin({ controller: new AbortController(), stopIntent: "process" });
    recordingLifecycle.markRecording();
    await Promise.resolve();
    engine.said.length = 0;
    recordingLifecycle.markFinalizing();
    setRuntimeField("currentMode", "dictation");
    await Promise.resolve();
    const recording = { isRecording: false, isProcessing: true, currentMode: "dictation" };
    expect(engine.said.filter(([member]) => member === "publishEngineState")).toEqual([
      ["publishEngineState", { recording: expect.objectContaining(recording) }],
    ]);
    recordingLifecycle.release();
  });

  it.each([
    { name: "setDictationError", args: ["No."], answer: { ok: true, value: null } },
    {
      name: "toggleRecording",
      args: ["nonsense"],
      answer: { ok: false, error: "Unknown voice task." },
    },
    { name: "setMeetingIdentifySpeakers", args: "none", answer: { ok: true, value: false } },
    {
      name: "toString",
      args: [],
      answer: { ok: false, error: "Unknown engine command 'toString'." },
    },
    {
      name: "processHistoryRetry",
      args: [{ item: { mode: "dictation", audioBytes: null } }],
      answer: {
        ok: false,
        error: "Retry is unavailable: audio is missing from this history entry.",
      },
    },
  ])("answers the command $name", async ({ name, args, answer }) => {
    expect(await command(name, args)).toEqual({ id: "command-1", ...answer });
  });
});
