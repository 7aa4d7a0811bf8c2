import { beforeEach, describe, expect, it, vi } from "vitest";
import type { CloudFetchRequest, ExecutionSession } from "../../../src/shared/cloud/protocol.ts";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { RuntimePolicy } from "../../../src/shared/settings/runtime-policy.ts";
import { state } from "../state/runtime-state.ts";
import type { CloudAudioRequest } from "./audio-request.ts";
import { processWithDictationLlm } from "./cloud-dictation.ts";

const aiAudioRun = vi.fn();

const request: CloudAudioRequest = {
  audioBlob: new Blob(["sound"], { type: "audio/webm" }),
  traceId: "voice-1",
  preparedExecutionSession: { sessionToken: "a.b.c", transport: "batch" } as ExecutionSession,
};

function answerWith(status: number, body: unknown) {
  const text = typeof body === "string" ? body : JSON.stringify(body);
  const answer = { status, headers: {}, body: text, traceDetails: [], transportError: null };
  aiAudioRun.mockResolvedValue(answer);
}

const cleanupFallback = { kind: "original_transcript", stage: "dictation_cleanup" };
const unfinished = "Cleanup didn’t finish; inserted the original transcript.";

describe("cloud dictation", () => {
  beforeEach(() => {
    aiAudioRun.mockReset();
    const cancelCloudAudio = async () => ({ success: true });
    vi.stubGlobal("api", { aiAudioRun, cancelCloudAudio } as unknown as PageBridge);
    const { entitlements } = state.authState;
    state.authState = { ...state.authState, entitlements: { ...entitlements, cloudAccess: true } };
    state.runtimePolicy = { cloud: { baseUrl: "https://cloud.test" } } as RuntimePolicy;
  });

  it.each([
    { written: " Hello. ", fallback: undefined, llmOutput: "Hello.", infoMessage: "" },
    { written: "hello", fallback: cleanupFallback, llmOutput: "hello", infoMessage: unfinished },
    { written: " ", fallback: cleanupFallback, llmOutput: "um hello", infoMessage: "" },
  ])(
    "answers '$llmOutput' for '$written'",
    async ({ written, fallback, llmOutput, infoMessage }) => {
      answerWith(200, {
        transcript: { text: " um hello " },
        output: { content: written },
        fallback,
      });
      const onStatusUpdate = vi.fn();
      expect(await processWithDictationLlm({ ...request, onStatusUpdate })).toMatchObject({
        transcript: "um hello",
        llmOutput,
        infoMessage,
        cleanupFallbackApplied: infoMessage !== "",
      });
      expect(onStatusUpdate.mock.calls).toEqual(infoMessage ? [[infoMessage]] : []);
    },
  );

  it.each([null, "", 7])("needs no model to have answered (%j)", async (model) => {
    answerWith(200, { transcript: null, output: { content: "Hello." }, fallback: null, model });
    expect((await processWithDictationLlm(request)).llmOutput).toBe("Hello.");
  });

  it.each([
    {
      status: 429,
      body: { error: "Used up.", code: "quota_exhausted", transcript: { text: " hi " } },
      failure: { message: "Used up.", code: "quota_exhausted", transcript: "hi" },
    },
    {
      status: 429,
      body: { message: "No words left.", error: "Daily limit reached." },
      failure: { message: "Daily limit reached." },
    },
    { status: 502, body: "", failure: { message: "Cloudflare API error: 502 Unknown error" } },
    { status: 200, body: {}, failure: { message: "No content returned by dictation pipeline." } },
  ])("fails with $failure.message", async ({ status, body, failure }) => {
    answerWith(status, body);
    await expect(processWithDictationLlm(request)).rejects.toMatchObject({
      ...failure,
      llmDiagnostics: { httpStatus: status, errorMessage: failure.message },
    });
  });

  it("sends what is known of the target window, and no more", async () => {
    answerWith(200, { output: { content: "Hello." } });
    await processWithDictationLlm({
      ...request,
      audioDurationMs: 1234.9,
      windowInfo: {
        title: ` ${"t".repeat(300)}`,
        pid: 7,
        hwnd: "1",
        contextStatus: { missing: [] },
      },
    });
    const sent = aiAudioRun.mock.calls[0]?.[0] as CloudFetchRequest;
    const entries = sent.body?.kind === "form-data" ? sent.body.entries : [];
    const metadata = entries.find(({ name }) => name === "metadata");
    expect(metadata?.kind === "text" && JSON.parse(metadata.value)).toEqual({
      requestId: "voice-1",
      input: {
        workflow: "dictation",
        operation: "rewrite",
        context: {
          capture: { missing: [] },
          app: { platform: "windows", windowTitle: "t".repeat(200) },
        },
      },
      audioDurationMs: 1234,
    });
  });

  it("reads an abort as a time-out", async () => {
    const controller = new AbortController();
    aiAudioRun.mockImplementation(() => new Promise(() => controller.abort()));
    await expect(
      processWithDictationLlm({ ...request, signal: controller.signal }),
    ).rejects.toThrow("Dictation request timed out.");
  });
});
