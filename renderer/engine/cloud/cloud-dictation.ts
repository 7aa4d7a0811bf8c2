import type {
  CloudAudioMetadata,
  CloudErrorBody,
  V2Context,
  V2Result,
} from "../../../src/shared/cloud/protocol.ts";
import type { LlmDiagnostics } from "../../../src/shared/copilot/panel-messages.ts";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { isRecord } from "../../../src/shared/value-limits.ts";
import { withLlmDiagnostics } from "../session/llm-diagnostics.ts";
import type { CloudAudioRequest, RequestWindowInfo } from "./audio-request.ts";
import {
  appendAudioToFormData,
  createCloudAudioRequestMeta,
  hasRuntimeEntitlement,
  runCloudAudioBatchRequest,
  safeJsonStringify,
} from "./batch-request.ts";

const MAX_PROCESS_NAME_LENGTH = 120;
const MAX_TITLE_LENGTH = 200;
const UNFINISHED_CLEANUP_MESSAGE = "Cleanup didn’t finish; inserted the original transcript.";

export interface DictationCloudResult {
  /** The rewritten text, or the transcript when the service sent nothing else. */
  llmOutput: string;
  transcript: string;
  llmDiagnostics: LlmDiagnostics;
  traceDetails: TraceDetail[];
  infoMessage: string;
  cleanupFallbackApplied: boolean;
}

type CloudAnswer = Partial<Omit<V2Result, "transcript">> & CloudErrorBody;

export function isDictationCloudPipelineEnabled(): boolean {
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

function buildMetadata(request: CloudAudioRequest): CloudAudioMetadata {
  const durationMs = Number(request.audioDurationMs ?? 0);
  return {
    ...(request.traceId ? { requestId: request.traceId } : {}),
    input: {
      workflow: "dictation",
      operation: "rewrite",
      context: buildDictationV2Context(request.windowInfo ?? null),
    },
    audioDurationMs: Number.isFinite(durationMs) ? Math.max(0, Math.floor(durationMs)) : null,
  };
}

function describeRefusal(answer: CloudAnswer, status: number, raw: string): Error {
  const transcript = trimmed(answer.transcript?.text);
  const code = trimmed(answer.code);
  const retryAt = trimmed(answer.retryAt);
  const message = trimmed(answer.error);
  return Object.assign(
    new Error(message || `Cloudflare API error: ${status} ${raw || "Unknown error"}`),
    code && { code },
    retryAt && { retryAt },
    transcript && { transcript },
  );
}

function readModel(model: V2Result["model"]): string {
  return typeof model === "object" ? trimmed(model.llm) : "";
}

/** Transcript and rewrite of one finished recording, in one upload. */
export async function processWithDictationLlm(
  request: CloudAudioRequest,
): Promise<DictationCloudResult> {
  if (!isDictationCloudPipelineEnabled()) throw new Error("Sign in to use dictation.");
  let diagnostics: LlmDiagnostics = {
    provider: "cloudflare",
    model: "",
    imageAttached: false,
    requestPayloadJson: null,
    responsePayloadJson: null,
    httpStatus: null,
    errorMessage: "",
  };
  const withDiagnostics = <Failure extends Error>(error: Failure, details: object = {}) =>
    withLlmDiagnostics(Object.assign(error, details), {
      ...diagnostics,
      errorMessage: error.message,
    });

  const { audioBlob } = request;
  if (!audioBlob?.size) {
    throw withLlmDiagnostics(
      new Error("No audio available for cloud dictation pipeline."),
      diagnostics,
    );
  }
  const requestPayloadJson = safeJsonStringify(createCloudAudioRequestMeta(audioBlob));
  diagnostics = { ...diagnostics, requestPayloadJson };
  const formData = new FormData();
  appendAudioToFormData(formData, audioBlob);
  formData.append("metadata", JSON.stringify(buildMetadata(request)));

  try {
    const { response, raw, parsed, traceDetails } = await runCloudAudioBatchRequest({
      ...request,
      task: "dictation",
      formData,
    });
    const answer: CloudAnswer = isRecord(parsed) ? parsed : {};
    diagnostics = {
      ...diagnostics,
      model: readModel(answer.model),
      responsePayloadJson: raw || null,
      httpStatus: response.status,
    };
    const stages = traceDetails.length > 0 ? { traceDetails } : {};
    if (!response.ok) throw withDiagnostics(describeRefusal(answer, response.status, raw), stages);

    const output = normalizeDictationCloudOutput({
      transcript: answer.transcript?.text,
      llmOutput: answer.output?.content,
      fallback: answer.fallback,
    });
    if (!output.llmOutput) {
      throw withDiagnostics(new Error("No content returned by dictation pipeline."), stages);
    }
    if (output.fallbackMessage) request.onStatusUpdate?.(output.fallbackMessage);
    return {
      llmOutput: output.llmOutput,
      transcript: output.transcript,
      llmDiagnostics: diagnostics,
      traceDetails,
      infoMessage: output.fallbackMessage,
      cleanupFallbackApplied: output.cleanupFallbackApplied,
    };
  } catch (error) {
    // A DOMException is what an aborted request rejects with, and not every one is an Error.
    if ((error as { name?: string } | null)?.name !== "AbortError") throw error;
    diagnostics = { ...diagnostics, model: "", responsePayloadJson: null, httpStatus: null };
    throw withDiagnostics(new Error("Dictation request timed out."), { transcript: "" });
  }
}
