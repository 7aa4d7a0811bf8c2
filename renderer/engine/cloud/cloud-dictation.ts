import { type V2Context, workflowInputForTask } from "../../../src/shared/cloud/protocol.ts";
import type { LlmDiagnostics } from "../../../src/shared/copilot/panel-messages.ts";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { askWithRecording } from "./audio-answer.ts";
import type { CloudAudioRequest, RequestWindowInfo } from "./audio-request.ts";
import { hasRuntimeEntitlement } from "./batch-request.ts";

const MAX_PROCESS_NAME_LENGTH = 120;
const MAX_TITLE_LENGTH = 200;
export const NO_DICTATION_MESSAGE = "No content returned by dictation pipeline.";
const UNFINISHED_CLEANUP_MESSAGE = "Cleanup didn’t finish; inserted the original transcript.";

interface DictationCloudResult {
  /** The rewritten text, or the transcript when the service sent nothing else. */
  llmOutput: string;
  transcript: string;
  llmDiagnostics: LlmDiagnostics;
  traceDetails: TraceDetail[];
  infoMessage: string;
  cleanupFallbackApplied: boolean;
}

function isDictationCloudPipelineEnabled(): boolean {
  return hasRuntimeEntitlement("cloudAccess");
}

export function buildDictationV2Context(windowInfo: RequestWindowInfo | null): V2Context {
  const processName = trimmed(windowInfo?.processName).slice(0, MAX_PROCESS_NAME_LENGTH);
  const windowTitle = trimmed(windowInfo?.title).slice(0, MAX_TITLE_LENGTH);
  const capture = windowInfo?.contextStatus;
  return {
    ...(capture ? { capture } : {}),
    app: {
      platform: "windows",
      ...(processName ? { processName } : {}),
      ...(windowTitle ? { windowTitle } : {}),
    },
  };
}

export function normalizeDictationCloudOutput({
  transcript,
  llmOutput,
  fallback,
}: {
  transcript?: unknown;
  llmOutput?: unknown;
  fallback?: { kind?: string; stage?: string } | null | undefined;
}) {
  const heard = trimmed(transcript);
  const written = trimmed(llmOutput);
  const isCleanupFallback =
    written !== "" &&
    fallback?.kind === "original_transcript" &&
    fallback.stage === "dictation_cleanup";
  return {
    transcript: heard,
    llmOutput: written || heard,
    fallbackMessage: isCleanupFallback ? UNFINISHED_CLEANUP_MESSAGE : "",
    cleanupFallbackApplied: isCleanupFallback,
  };
}

/** Transcript and rewrite of one finished recording, in one upload. */
export async function processWithDictationLlm(
  request: CloudAudioRequest,
): Promise<DictationCloudResult> {
  if (!isDictationCloudPipelineEnabled()) throw new Error("Sign in to use dictation.");
  const context = buildDictationV2Context(request.windowInfo ?? null);
  const { answer, fail, llmDiagnostics, traceDetails } = await askWithRecording(request, {
    task: "dictation",
    input: workflowInputForTask("dictation", context),
  });
  const output = normalizeDictationCloudOutput({
    transcript: answer.transcript?.text,
    llmOutput: answer.output?.content,
    fallback: answer.fallback,
  });
  if (!output.llmOutput) throw fail(NO_DICTATION_MESSAGE);
  if (output.fallbackMessage) request.onStatusUpdate?.(output.fallbackMessage);
  return {
    llmOutput: output.llmOutput,
    transcript: output.transcript,
    llmDiagnostics,
    traceDetails,
    infoMessage: output.fallbackMessage,
    cleanupFallbackApplied: output.cleanupFallbackApplied,
  };
}
