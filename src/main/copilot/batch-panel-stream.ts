import {
  CLOUD_HEADERS,
  CLOUD_PATHS,
  type CloudAudioMetadata,
  type V2Result,
  workflowInputForTask,
} from "../../shared/cloud/protocol.ts";
import type { V2StreamHandlers } from "../../shared/cloud/v2-stream-reader.ts";
import { buildV2Context } from "../../shared/copilot/cloud-context.ts";
import type {
  CopilotBatchPanelStreamRequest,
  CopilotBatchPanelStreamResult,
} from "../../shared/copilot/panel-messages.ts";
import {
  buildPanelInitPayload,
  completeAnswer,
  failAnswer,
  getScreenshotDataUrls,
} from "../../shared/copilot/panel-payloads.ts";
import { getProcessingLimitMs } from "../../shared/engine/processing-limit.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { toSafeByteBuffer } from "../../shared/ipc/safe-byte-buffer.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { fieldsOf, isFiniteNumber } from "../../shared/value-kinds.ts";
import { denyFeature, hasEntitlement } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { electronNetFetch } from "../cloud/cloud-fetch.ts";
import { consumeSseResponse } from "../cloud/sse-response.ts";
import { sendToPanelSession, showPanelWithData } from "../copilot-panel/panel-sessions.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { whenPageLeaves } from "../surfaces/page-departure.ts";
import { resolveCloudAddress } from "./cloud-address.ts";
import { explainMissingAnswer, refuseFailedResponse } from "./cloud-refusal.ts";
import { limitSilence } from "./silence-limit.ts";

const CANCELED_MESSAGE = "Copilot batch streaming was canceled or timed out.";

const refuse = (error: string) => ({ success: false as const, error });

/** Uploads spoken questions. An answer that is to be read streams into the panel as it comes. */
export function registerBatchPanelStreams(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  const running = new Map<string, AbortController>();

  registry.handle("copilot-batch-panel-stream-cancel", (_sender, { operationId }) => {
    const stream = running.get(operationId.trim());
    stream?.abort();
    return { success: true, cancelled: stream !== undefined };
  });

  registry.handle(
    "copilot-batch-panel-stream",
    async ({ sender: engine }, request): Promise<CopilotBatchPanelStreamResult> => {
      if (!hasEntitlement(ctx, "copilotAccess")) return denyFeature("Sign in to use Copilot.");
      const audio = toSafeByteBuffer(request.audioBuffer);
      if (!audio?.length) return refuse("Missing audio for Copilot batch streaming.");
      const operationId = trimmed(request.operationId);
      const sessionToken = normalizeCompactSessionToken(request.executionSessionToken);
      if (!operationId || !trimmed(request.executionId) || !sessionToken) {
        return refuse("Missing negotiated Copilot batch execution session.");
      }
      if (running.has(operationId)) return refuse("Copilot batch stream is already active.");

      const cancel = new AbortController();
      running.set(operationId, cancel);
      // Nobody is left to hear the answer, and the panel must not wait for its end.
      const stopWatching = whenPageLeaves(engine, () => cancel.abort());
      const silence = limitSilence(getProcessingLimitMs(request.audioDurationMs ?? 0));
      try {
        const signal = AbortSignal.any([cancel.signal, silence.signal]);
        const upload = () => buildUpload(ctx, request, audio, sessionToken);
        const openPanel = (question: string) => openPanelForAnswer(ctx, request, question);
        return await streamAnswer(openPanel, upload, signal, silence.hearPiece);
      } finally {
        silence.end();
        stopWatching();
        running.delete(operationId);
      }
    },
  );
}

function normalizeCompactSessionToken(value: unknown): string {
  const token = trimmed(value);
  const parts = token.split(".");
  return parts.length === 3 && parts.every(Boolean) ? token : "";
}

type Upload = { address: string; headers: Record<string, string>; body: FormData };

function buildUpload(
  ctx: IpcHandlerContext,
  request: CopilotBatchPanelStreamRequest,
  audio: Uint8Array<ArrayBuffer>,
  sessionToken: string,
): Upload {
  const address = resolveCloudAddress(ctx, CLOUD_PATHS.audio, "audio");
  const { windowInfo, selectedText, initialScreenshots, audioDurationMs } = request;
  const requestId = trimmed(request.requestId);
  const context = buildV2Context({
    windowInfo,
    contextStatus: windowInfo?.contextStatus ?? null,
    selectedText,
    screenshotDataUrls: getScreenshotDataUrls(initialScreenshots),
  });
  const metadata: CloudAudioMetadata = {
    ...(requestId ? { requestId } : {}),
    input: workflowInputForTask("copilot", context),
    audioDurationMs: isFiniteNumber(audioDurationMs)
      ? Math.max(0, Math.floor(audioDurationMs))
      : null,
  };
  const type = trimmed(request.audioMimeType) || "audio/webm";
  const kind = ["wav", "ogg"].find((name) => type.includes(name)) ?? "webm";
  const body = new FormData();
  body.append("audio", new Blob([audio], { type }), `audio.${kind}`);
  body.append("metadata", JSON.stringify(metadata));
  // The session's token alone authorises the upload.
  const headers = { accept: "text/event-stream", [CLOUD_HEADERS.executionSession]: sessionToken };
  return { address, headers, body };
}

async function runCopilotBatchAudioRequest(
  { address, headers, body }: Upload,
  signal: AbortSignal,
  handlers: V2StreamHandlers,
): Promise<V2Result> {
  const response = await electronNetFetch(address, { method: "POST", headers, body, signal });
  await refuseFailedResponse(response);
  return consumeSseResponse(response, handlers);
}

async function streamAnswer(
  openPanel: (question: string) => Promise<number>,
  buildUploadNow: () => Upload,
  signal: AbortSignal,
  hearPiece: () => void,
): Promise<CopilotBatchPanelStreamResult> {
  let session: Promise<number> | null = null;
  let question = "";
  const endAnswer = async (end: ReturnType<typeof failAnswer>) => {
    const sessionId = await session;
    if (sessionId)
      sendToPanelSession("panel-llm-result", { sessionId, transport: "batch", ...end });
  };
  try {
    const dispatchedAtMs = Date.now();
    const result = await runCopilotBatchAudioRequest(buildUploadNow(), signal, {
      onTranscript: (_event, { text }) => {
        question = text;
      },
      onOutputType: ({ delivery }) => {
        if (delivery !== "display" || session || signal.aborted) return;
        session = openPanel(question);
      },
      async onToken({ text }) {
        const sessionId = await session;
        hearPiece();
        if (!sessionId || !text || signal.aborted) return;
        const streaming = { transport: "batch", streamState: "streaming" } as const;
        sendToPanelSession("panel-llm-delta", { sessionId, text, ...streaming });
      },
    });
    signal.throwIfAborted();
    const { output, transcript, timing, contextStatus, model } = result;
    const outputType = output.delivery === "display" ? "display" : "paste";
    const content = output.content ?? output.displayText ?? "";
    const answer = { outputType, content, llmOutput: content } as const;
    await endAnswer(completeAnswer(answer));
    return {
      success: true,
      dispatchedAtMs,
      ...(timing ? { timing } : {}),
      ...(contextStatus ? { contextStatus } : {}),
      transcript: transcript?.text ?? "",
      ...answer,
      model: trimmed(fieldsOf(model).llm),
    };
  } catch (error) {
    await endAnswer(failAnswer(explainToReader(error, signal)));
    // Whoever keeps no sound has only these words left of the question.
    const heard = question ? { transcript: question } : {};
    const message = signal.aborted ? CANCELED_MESSAGE : errorMessage(error);
    return { ...refuse(message), ...heard, ...readReason(error) };
  }
}

function explainToReader(error: unknown, { aborted, reason }: AbortSignal): string {
  const isCanceled = aborted && (reason as Error).name === "AbortError";
  return isCanceled ? "Canceled." : explainMissingAnswer(error);
}

async function openPanelForAnswer(
  ctx: IpcHandlerContext,
  request: CopilotBatchPanelStreamRequest,
  question: string,
): Promise<number> {
  // Only the engine knows whether its user speaks on, or awaits a text where they are.
  const isFree = await ctx.askEngine("openCopilotAnswer", [request.requestId]);
  const deferPanelFocus = isFree.ok && isFree.value === false;
  const { requestId, startedAt, windowInfo, initialScreenshots, selectedText } = request;
  const { contextSelection } = request;
  const context = { windowInfo, initialScreenshots, selectedText, contextSelection };
  const heard = { transcript: question, transcriptRaw: question, transcriptCleaned: question };
  const initialAssistantTurn = { outputType: "display", content: "" } as const;
  const session = { requestId, startedAt, ...heard, ...context, initialAssistantTurn };
  return showPanelWithData(
    buildPanelInitPayload({ ...session, transport: "batch", deferPanelFocus }, "hotkey"),
  );
}

type Reason = Omit<Extract<CopilotBatchPanelStreamResult, { success: false }>, "success" | "error">;

/** Why the service refused, and when it will no longer: the engine decides and explains by it. */
function readReason(error: unknown): Reason {
  const { code, retryAt, status, transcript } = error as Record<string, unknown>;
  return {
    ...(typeof transcript === "string" && transcript ? { transcript } : {}),
    ...(typeof code === "string" && code ? { code } : {}),
    ...(typeof retryAt === "string" ? { retryAt } : {}),
    ...(typeof status === "number" ? { status } : {}),
  };
}
