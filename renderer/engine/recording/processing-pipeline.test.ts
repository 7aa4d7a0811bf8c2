import { beforeEach, expect, test, vi } from "vitest";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import { DEFAULT_CONFIG } from "../../../src/shared/settings/config-defaults.ts";
import { processWithDictationLlm } from "../cloud/cloud-dictation.ts";
import { processWithCopilotLlm } from "../copilot/cloud-question.ts";
import {
  type ProcessingPipelineRequest,
  type ProcessingPipelineResult,
  runProcessingPipeline,
} from "./processing-pipeline.ts";

vi.mock("../cloud/cloud-dictation.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  processWithDictationLlm: vi.fn(),
}));
vi.mock("../copilot/cloud-question.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  processWithCopilotLlm: vi.fn(),
}));

const stage = (name: string): TraceDetail => {
  const at = "2026-01-01T00:00:00.000Z";
  return { name, startedAt: at, completedAt: at, durationMs: 1 };
};
const answer = {
  llmOutput: "Rewritten.",
  transcript: "heard",
  llmDiagnostics: null,
  traceDetails: [stage("server")],
  infoMessage: "",
  cleanupFallbackApplied: false,
  outputType: "display",
  content: "Answer.",
};
const failure = (fields: object) => Object.assign(new Error("quota"), fields);

const dictationLlm = vi.mocked(processWithDictationLlm);
const copilotLlm = vi.mocked(processWithCopilotLlm);
const cleanupLocalText = vi.fn();

beforeEach(() => {
  vi.resetAllMocks();
  vi.spyOn(console, "warn").mockReturnValue();
  vi.stubGlobal("api", { cleanupLocalText } as unknown as PageBridge);
  cleanupLocalText.mockResolvedValue({ success: true, text: " tidy; text " });
  dictationLlm.mockResolvedValue(answer as never);
  copilotLlm.mockResolvedValue(answer as never);
});

async function run(request: Partial<ProcessingPipelineRequest>) {
  const statuses: string[] = [];
  const stageTimings: TraceDetail[] = [];
  const result = runProcessingPipeline({
    transcribeAudio: async () => ({ text: " said; so " }),
    mode: "transcription",
    traceId: "request",
    audioBlob: null,
    stageTimings,
    cleanupRules: DEFAULT_CONFIG.cleanupRules,
    onStatusUpdate: (text) => statuses.push(text),
    ...request,
  });
  return { result: await result, statuses, stages: stageTimings.map(({ name }) => name) };
}

const local = { isLocalSttExecution: true } as const;
/** Its text holds its own pattern. */
const growing: Partial<ProcessingPipelineRequest> = {
  ...local,
  transcribeAudio: async () => ({ text: "he ain't" }),
  cleanupRules: {
    ...DEFAULT_CONFIG.cleanupRules,
    replace: [{ pattern: "\\bain't\\b", replace: "ain't here", flags: "g" }],
  },
};
const cleanupModel = { localCleanup: { model: "tovrin-cleanup" } };
const refuses = (error: unknown) => () => void dictationLlm.mockRejectedValue(error);

test.each<{
  name: string;
  request: Partial<ProcessingPipelineRequest>;
  given?: () => void;
  expected: Partial<ProcessingPipelineResult>;
  statuses?: string[];
}>([
  {
    name: "local transcription is cleaned by the rules",
    request: local,
    expected: { finalText: "said, so", rawText: "said; so", cleanupKind: "deterministic" },
  },
  {
    name: "a rule that finds its own words is applied once",
    request: growing,
    expected: { finalText: "he ain't here" },
  },
  {
    name: "a rule that finds its own words is applied once, after the cleanup model too",
    request: { ...growing, ...cleanupModel, mode: "dictation" },
    given: () => cleanupLocalText.mockResolvedValue({ success: true, text: "he ain't" }),
    expected: { finalText: "he ain't here" },
    statuses: ["Cleaning up..."],
  },
  {
    name: "what was heard live stands in for an empty transcript",
    request: {
      ...local,
      transcriptPromise: Promise.resolve({ text: " " }),
      fallbackTranscript: " live ",
    },
    expected: { rawText: "live", finalText: "live", status: "success" },
  },
  {
    name: "local dictation uses the cleanup model",
    request: { ...local, ...cleanupModel, mode: "dictation" },
    expected: { finalText: "tidy, text", cleanupKind: "offline-model", status: "success" },
    statuses: ["Cleaning up..."],
  },
  {
    name: "a failed cleanup model leaves the rules",
    request: { ...local, ...cleanupModel, mode: "dictation" },
    given: () => cleanupLocalText.mockResolvedValue({ success: false, error: "no model" }),
    expected: {
      finalText: "said, so",
      status: "warning",
      warningMessage: "Offline AI cleanup failed; used local formatting cleanup instead.",
    },
    statuses: ["Cleaning up..."],
  },
  {
    name: "cloud transcription stays as it came",
    request: {},
    expected: { finalText: "said; so", cleanupKind: "none", executionModeUsed: "cloud" },
  },
  {
    name: "cloud dictation is one call",
    request: { mode: "dictation" },
    expected: { rawText: "heard", finalText: "Rewritten.", cleanupKind: "cloud-model" },
    statuses: ["Understanding...", "Responding..."],
  },
  {
    name: "a refused rewrite falls back to the transcript that came with it",
    request: { mode: "dictation", throwOnError: true },
    given: refuses(failure({ transcript: " heard " })),
    expected: { status: "warning", warningMessage: "quota", rawText: "heard", finalText: "heard" },
    statuses: ["Understanding...", "Responding..."],
  },
  {
    name: "a copilot answer may be for reading",
    request: { mode: "copilot" },
    expected: { finalText: "Answer.", copilotOutputType: "display", executionModeUsed: "cloud" },
    statuses: ["Responding..."],
  },
  {
    name: "a failed transcription has no text",
    request: { transcribeAudio: () => Promise.reject(new Error("offline")) },
    expected: { status: "error", errorMessage: "offline", finalText: "" },
  },
  {
    name: "a cancel overrides whatever came back",
    request: { mode: "dictation", signal: AbortSignal.abort() },
    given: refuses(failure({ transcript: "heard" })),
    expected: {
      status: "cancelled",
      errorMessage: "Recording canceled.",
      warningMessage: "",
      finalText: "",
    },
    statuses: ["Understanding...", "Responding..."],
  },
])("$name", async ({ request, given, expected, statuses = [] }) => {
  given?.();
  const outcome = await run(request);
  expect(outcome.result).toMatchObject(expected);
  expect(outcome.statuses).toEqual(statuses);
});

test("a failure that is passed on leaves its stages behind once", async () => {
  dictationLlm.mockRejectedValue(failure({ traceDetails: [stage("server")] }));
  const stageTimings: TraceDetail[] = [];
  await expect(run({ mode: "dictation", throwOnError: true, stageTimings })).rejects.toThrow(
    "quota",
  );
  expect(stageTimings.map(({ name }) => name).sort()).toEqual([
    "dictation_cloud_pipeline",
    "server",
  ]);
});

test.each<[string, () => Partial<ProcessingPipelineRequest>]>([
  [
    "refused",
    () => {
      copilotLlm.mockRejectedValue(failure({ transcript: "heard" }));
      return {};
    },
  ],
  [
    "answered with nothing",
    () => {
      copilotLlm.mockResolvedValue({ ...answer, content: "" } as never);
      return {};
    },
  ],
  [
    "answered live with nothing",
    () => {
      const output = { kind: "text", delivery: "insert", content: " " };
      return { liveAnswer: { transcript: { text: "heard" }, output } as never };
    },
  ],
])("a question that was %s is kept, and not taken for its own answer", async (_name, given) => {
  const request = run({ mode: "copilot", throwOnError: true, ...given() });
  await expect(request).rejects.toMatchObject({ transcript: "heard" });
});
