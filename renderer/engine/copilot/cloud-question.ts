import { workflowInputForTask } from "../../../src/shared/cloud/protocol.ts";
import { buildV2Context } from "../../../src/shared/copilot/cloud-context.ts";
import type {
  CopilotAnswer,
  CopilotBatchPanelStreamRequest,
  LlmDiagnostics,
} from "../../../src/shared/copilot/panel-messages.ts";
import type { TraceDetail } from "../../../src/shared/history/trace-detail.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { SelectedTextCapture } from "../../../src/shared/native/selected-text-capture.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { readAttachment } from "../audio/read-attachment.ts";
import { askWithRecording } from "../cloud/audio-answer.ts";
import type { CloudAudioRequest } from "../cloud/audio-request.ts";
import {
  emitServerStages,
  emitTraceStage,
  hasRuntimeEntitlement,
  resolveBatchExecutionSession,
} from "../cloud/batch-request.ts";
import { encodeWavAsOggOpus } from "../cloud/ogg-opus-upload.ts";

type PanelSeed = Pick<
  CopilotBatchPanelStreamRequest,
  "startedAt" | "initialScreenshots" | "contextSelection"
>;

export interface CopilotQuestion extends CloudAudioRequest {
  selectedText?: SelectedTextCapture | null;
  screenshotDataUrl?: string | null;
  /** What the panel opens with. With it, an answer that is to be read streams into the panel. */
  panelSeed?: PanelSeed | null;
}

interface CopilotCloudResult extends CopilotAnswer {
  llmOutput: string;
  transcript: string;
  llmDiagnostics: LlmDiagnostics | null;
  traceDetails: TraceDetail[];
}

/** Has a recorded question understood and answered in one go. */
export async function processWithCopilotLlm(
  question: CopilotQuestion,
): Promise<CopilotCloudResult> {
  if (!hasRuntimeEntitlement("copilotAccess")) throw new Error("Sign in to use Copilot.");
  const { audioBlob, panelSeed } = question;
  return panelSeed && audioBlob?.size
    ? streamAnswer(question, audioBlob, panelSeed)
    : uploadQuestion(question);
}

async function uploadQuestion(question: CopilotQuestion): Promise<CopilotCloudResult> {
  const { screenshotDataUrl, selectedText, windowInfo } = question;
  const context = buildV2Context({
    windowInfo: windowInfo ?? null,
    contextStatus: windowInfo?.contextStatus ?? null,
    selectedText: selectedText ?? null,
    screenshotDataUrls: screenshotDataUrl ? [screenshotDataUrl] : [],
  });
  const { answer, fail, llmDiagnostics, traceDetails } = await askWithRecording(question, {
    task: "copilot",
    input: workflowInputForTask("copilot", context),
    imageAttached: Boolean(screenshotDataUrl),
  });
  const { output, transcript } = answer;
  const content = trimmed(output?.content) || trimmed(output?.displayText);
  if (!content) throw fail("No content returned by copilot pipeline.");
  return {
    outputType: output?.delivery === "display" ? "display" : "paste",
    content,
    llmOutput: content,
    transcript: trimmed(transcript?.text),
    llmDiagnostics,
    traceDetails,
  };
}

async function streamAnswer(
  question: CopilotQuestion,
  recording: Blob,
  panelSeed: PanelSeed,
): Promise<CopilotCloudResult> {
  const { onTraceStage, signal, traceId } = question;
  const session = await resolveBatchExecutionSession({ ...question, task: "copilot" });
  const isOpusWanted = session.batchUploadEncoding === "ogg_opus";
  const encoded = isOpusWanted ? await encodeWavAsOggOpus(recording) : null;
  const audio = encoded ?? (await readAttachment(recording));
  signal?.throwIfAborted();
  const operationId = traceId || crypto.randomUUID();
  const cancel = () => {
    bridge()
      .cancelCopilotBatchPanelStream({ operationId })
      .catch(() => {});
  };
  signal?.addEventListener("abort", cancel, { once: true });
  const result = await bridge()
    .copilotBatchPanelStream({
      ...panelSeed,
      operationId,
      requestId: traceId,
      executionId: session.executionId,
      executionSessionToken: session.sessionToken,
      audioBuffer: audio.bytes,
      audioMimeType: audio.mimeType,
      audioDurationMs: question.audioDurationMs ?? null,
      windowInfo: question.windowInfo ?? null,
      selectedText: question.selectedText ?? null,
    })
    .finally(() => signal?.removeEventListener("abort", cancel));
  if (!result.success) {
    const { error, success: _, ...reason } = result;
    throw Object.assign(new Error(error || "Copilot batch streaming failed."), reason);
  }
  emitTraceStage(onTraceStage, "desktop_cloud_fetch_attempt_1", result.dispatchedAtMs);
  emitServerStages(result.timing, onTraceStage);
  const { content, llmOutput, outputType, transcript } = result;
  return { content, llmOutput, outputType, transcript, llmDiagnostics: null, traceDetails: [] };
}
