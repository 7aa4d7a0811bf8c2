import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ExecutionSession } from "../../../src/shared/cloud/protocol.ts";
import type { RuntimePolicy } from "../../../src/shared/settings/runtime-policy.ts";
import { state } from "../state/runtime-state.ts";
import { type CopilotQuestion, processWithCopilotLlm } from "./cloud-question.ts";

const api = {
  aiAudioRun: vi.fn(),
  cancelCloudAudio: async () => ({}),
  copilotBatchPanelStream: vi.fn(),
  cancelCopilotBatchPanelStream: vi.fn(async () => ({})),
};
const session = { executionId: "e1", sessionToken: "a.b.c", transport: "batch", expiresAt: "" };
const question: CopilotQuestion = {
  audioBlob: new Blob(["sound"], { type: "audio/webm" }),
  traceId: "voice-1",
  preparedExecutionSession: session as ExecutionSession,
};
const panelSeed = {
  startedAt: "",
  initialScreenshots: [],
  contextSelection: { includeScreenshot: true },
};

function grant(copilotAccess: boolean): void {
  const { entitlements } = state.authState;
  state.authState = { ...state.authState, entitlements: { ...entitlements, copilotAccess } };
}

beforeEach(() => {
  vi.stubGlobal("api", api);
  grant(true);
  state.runtimePolicy = { cloud: { baseUrl: "https://cloud.test" } } as RuntimePolicy;
});
afterEach(() => {
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

const answerUpload = (status: number, body: object) =>
  api.aiAudioRun.mockResolvedValue({ status, body: JSON.stringify(body), transportError: null });

it.each([
  [
    { delivery: "display", content: " A. " },
    { outputType: "display", content: "A." },
  ],
  [
    { content: "", displayText: " B. " },
    { outputType: "paste", content: "B." },
  ],
])("reads the answer %j", async (output, answer) => {
  answerUpload(200, { output, transcript: { text: " why " } });
  expect(await processWithCopilotLlm(question)).toMatchObject({ ...answer, transcript: "why" });
});

it("keeps the question of an answer that is none", async () => {
  answerUpload(200, { output: {}, transcript: { text: "why" } });
  const message = "No content returned by copilot pipeline.";
  await expect(processWithCopilotLlm(question)).rejects.toMatchObject({
    message,
    transcript: "why",
  });
});

it("fails with the service's sentence, not with its code", async () => {
  answerUpload(429, { message: "No questions left today.", error: "rate_limited" });
  await expect(processWithCopilotLlm(question)).rejects.toThrow("No questions left today.");
});

it("has an answer streamed when there is a panel to open", async () => {
  const answer = { outputType: "display", content: "A.", llmOutput: "A.", transcript: "why" };
  api.copilotBatchPanelStream.mockResolvedValue({ success: true, dispatchedAtMs: 1, ...answer });
  expect(await processWithCopilotLlm({ ...question, panelSeed })).toMatchObject(answer);
  const sent = { operationId: "voice-1", executionId: "e1", executionSessionToken: "a.b.c" };
  expect(api.copilotBatchPanelStream).toHaveBeenCalledWith(expect.objectContaining(sent));
  expect(api.aiAudioRun).not.toHaveBeenCalled();
});

it("cancels a streamed answer once, and passes on why it failed", async () => {
  const controller = new AbortController();
  api.copilotBatchPanelStream.mockImplementation(async () => {
    controller.abort();
    return { success: false, error: "Used up.", code: "quota_exhausted", status: 429 };
  });
  const asked = processWithCopilotLlm({ ...question, panelSeed, signal: controller.signal });
  const reason = { message: "Used up.", code: "quota_exhausted", status: 429 };
  await expect(asked).rejects.toMatchObject(reason);
  expect(api.cancelCopilotBatchPanelStream.mock.calls).toEqual([[{ operationId: "voice-1" }]]);
});

it("is for those who may ask", async () => {
  grant(false);
  await expect(processWithCopilotLlm(question)).rejects.toThrow("Sign in to use Copilot.");
});
