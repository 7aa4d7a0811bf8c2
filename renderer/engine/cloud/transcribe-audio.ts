import type { CloudAudioMetadata } from "../../../src/shared/cloud/protocol.ts";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { isRecord } from "../../../src/shared/value-kinds.ts";
import type { CloudAudioRequest } from "./audio-request.ts";
import {
  appendAudioToFormData,
  hasRuntimeEntitlement,
  runCloudAudioBatchRequest,
} from "./batch-request.ts";

export const NO_TRANSCRIPT_MESSAGE = "No text returned by cloud transcription.";

export interface Transcript {
  text: string;
  traceDetails?: TraceDetail[];
}

type TranscriptionRequest = Partial<Omit<CloudAudioRequest, "audioBlob">>;

export type TranscribeAudio = (
  audio: Blob | null,
  request?: TranscriptionRequest,
) => Promise<Transcript>;

/** Uploads a whole recording for nothing but its words; never empty. */
export async function transcribeAudio(
  audio: Blob | null,
  request: TranscriptionRequest = {},
): Promise<Transcript> {
  if (!hasRuntimeEntitlement("cloudAccess")) {
    throw new Error("Sign in to use cloud transcription.");
  }
  if (!audio?.size) throw new Error("No audio available for cloud transcription.");
  const { traceId = "", audioDurationMs = null } = request;
  const metadata: CloudAudioMetadata = {
    ...(traceId && { requestId: traceId }),
    input: { workflow: "dictation", operation: "transcribe" },
    audioDurationMs: audioDurationMs === null ? null : Math.max(0, Math.floor(audioDurationMs)),
  };
  const formData = new FormData();
  appendAudioToFormData(formData, audio);
  formData.append("metadata", JSON.stringify(metadata));
  const { response, parsed, traceDetails } = await runCloudAudioBatchRequest({
    ...request,
    task: "transcription",
    formData,
    traceId,
  });
  const answer = isRecord(parsed) ? parsed : {};
  if (!response.ok) {
    const message = trimmed(answer.error) || trimmed(answer.message);
    throw Object.assign(new Error(message || `Cloud transcription failed (${response.status}).`), {
      status: response.status,
      code: trimmed(answer.code),
      retryAt: trimmed(answer.retryAt),
      traceDetails,
    });
  }
  const transcript = isRecord(answer.transcript) ? trimmed(answer.transcript.text) : "";
  if (!transcript) {
    throw Object.assign(new Error(NO_TRANSCRIPT_MESSAGE), { traceDetails });
  }
  return { text: transcript, traceDetails };
}
