import type {
  CloudAudioMetadata,
  CloudErrorBody,
  ExecutionTask,
  V2Result,
  V2WorkflowInput,
} from "../../../src/shared/cloud/protocol.ts";
import { createLlmDiagnostics } from "../../../src/shared/copilot/llm-diagnostics.ts";
import type { LlmDiagnostics } from "../../../src/shared/copilot/panel-messages.ts";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { isRecord } from "../../../src/shared/value-kinds.ts";
import type { CloudAudioRequest } from "./audio-request.ts";
import {
  appendAudioToFormData,
  createCloudAudioRequestMeta,
  runCloudAudioBatchRequest,
  safeJsonStringify,
} from "./batch-request.ts";

/** Whatever came back; nothing of it is certain. */
type CloudAnswer = Partial<Omit<V2Result, "transcript">> & CloudErrorBody;

interface CloudAudioAnswer {
  answer: CloudAnswer;
  llmDiagnostics: LlmDiagnostics;
  traceDetails: TraceDetail[];
  /** For an answer that turns out to be none. */
  fail(message: string): Error;
}

interface CloudAudioQuestion {
  task: Exclude<ExecutionTask, "transcription">;
  input: V2WorkflowInput;
  imageAttached?: boolean;
}

function buildAudioMetadata(
  { audioDurationMs, traceId }: CloudAudioRequest,
  input: V2WorkflowInput,
): CloudAudioMetadata {
  const durationMs = Number(audioDurationMs ?? 0);
  return {
    ...(traceId ? { requestId: traceId } : {}),
    input,
    audioDurationMs: Number.isFinite(durationMs) ? Math.max(0, Math.floor(durationMs)) : null,
  };
}

function describeRefusal(
  answer: CloudAnswer,
  status: number,
  raw: string,
  task: ExecutionTask,
): Error {
  const transcript = trimmed(answer.transcript?.text);
  const code = trimmed(answer.code);
  const retryAt = trimmed(answer.retryAt);
  // Who asks a question reads the service's sentence; a dictation's toast goes by the limit in `error`.
  const sentence = trimmed(answer.message);
  const message = (task === "copilot" && sentence) || trimmed(answer.error) || sentence;
  return Object.assign(
    new Error(message || `Cloudflare API error: ${status} ${raw || "Unknown error"}`),
    { status },
    code && { code },
    retryAt && { retryAt },
    transcript && { transcript },
  );
}

function readModel(model: V2Result["model"]): string {
  return isRecord(model) ? trimmed(model.llm) : "";
}

/** Uploads one finished recording for what the service makes of it. */
export async function askWithRecording(
  request: CloudAudioRequest,
  { task, input, imageAttached = false }: CloudAudioQuestion,
): Promise<CloudAudioAnswer> {
  let llmDiagnostics = createLlmDiagnostics(imageAttached);
  const withDiagnostics = <Failure extends Error>(error: Failure, details: object = {}) =>
    Object.assign(error, details, {
      llmDiagnostics: { ...llmDiagnostics, errorMessage: error.message },
    });

  const { audioBlob } = request;
  if (!audioBlob?.size) {
    throw withDiagnostics(new Error(`No audio available for cloud ${task} pipeline.`));
  }
  const requestPayloadJson = safeJsonStringify(createCloudAudioRequestMeta(audioBlob));
  llmDiagnostics = { ...llmDiagnostics, requestPayloadJson };
  const formData = new FormData();
  appendAudioToFormData(formData, audioBlob);
  formData.append("metadata", JSON.stringify(buildAudioMetadata(request, input)));

  try {
    const { response, raw, parsed, traceDetails } = await runCloudAudioBatchRequest({
      ...request,
      task,
      formData,
    });
    const answer: CloudAnswer = isRecord(parsed) ? parsed : {};
    llmDiagnostics = {
      ...llmDiagnostics,
      model: readModel(answer.model),
      responsePayloadJson: raw || null,
      httpStatus: response.status,
    };
    const stages = traceDetails.length > 0 ? { traceDetails } : {};
    if (!response.ok) {
      throw withDiagnostics(describeRefusal(answer, response.status, raw, task), stages);
    }
    const transcript = trimmed(answer.transcript?.text);
    const heard = { ...stages, ...(transcript ? { transcript } : {}) };
    const fail = (message: string) => withDiagnostics(new Error(message), heard);
    return { answer, llmDiagnostics, traceDetails, fail };
  } catch (error) {
    // A DOMException is what an aborted request rejects with, and not every one is an Error.
    if ((error as { name?: string } | null)?.name !== "AbortError") throw error;
    llmDiagnostics = { ...llmDiagnostics, model: "", responsePayloadJson: null, httpStatus: null };
    const name = task === "dictation" ? "Dictation" : "Copilot";
    throw withDiagnostics(new Error(`${name} request timed out.`), { transcript: "" });
  }
}
