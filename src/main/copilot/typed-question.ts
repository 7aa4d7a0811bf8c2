import { buildV2Context } from "../../shared/copilot/cloud-context.ts";
import type {
  CopilotAnswer,
  CopilotChatSubmitRequest,
  LlmDiagnostics,
} from "../../shared/copilot/panel-messages.ts";
import {
  completeAnswer,
  failAnswer,
  getScreenshotDataUrls,
  normalizeInitialScreenshots,
} from "../../shared/copilot/panel-payloads.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { buildHistoryEntryPayload } from "../../shared/history/history-entry-payload.ts";
import type { OperationResult } from "../../shared/ipc/operation-result.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { denyFeature, hasEntitlement } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { sendToPanelSession } from "../copilot-panel/panel-sessions.ts";
import { insertHistoryEntry } from "../history/insert-entry.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { parseCopilotResponse } from "./answer-parser.ts";
import { normalizeAiV2Conversation } from "./cloud-conversation.ts";
import { runCopilotLlmStream } from "./cloud-text-client.ts";

type Outcome = { answer: CopilotAnswer } | { error: string; explanation: string };

export function registerTypedQuestions(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  registry.handle("copilot-chat-submit", async (_sender, request): Promise<OperationResult> => {
    if (!hasEntitlement(ctx, "copilotAccess")) return denyFeature("Sign in to use Copilot chat.");
    const { sessionId } = request;
    const instruction = trimmed(request.editedTranscript);
    if (!instruction) {
      const error = "Copilot instruction is empty.";
      return end(sessionId, { error, explanation: error });
    }

    const startedAt = new Date().toISOString();
    const screenshots = getScreenshotDataUrls(
      normalizeInitialScreenshots(request.screenshots),
      request.screenshotDataUrl,
    );
    const conversation = normalizeAiV2Conversation(request.conversationHistory);
    const input = {
      workflow: "copilot" as const,
      interaction: "conversation" as const,
      instruction,
      allowedDeliveries: ["display" as const],
      context: {
        ...buildV2Context({
          windowInfo: request.windowInfo,
          selectedText: request.selectedText,
          screenshotDataUrls: screenshots,
        }),
        ...(conversation.length > 0 ? { conversation } : {}),
        client: {},
      },
    };
    const result = await runCopilotLlmStream(ctx, input, (text) => {
      if (!text) return;
      const streaming = { transport: "request", streamState: "streaming" } as const;
      sendToPanelSession("panel-llm-delta", { sessionId, text, ...streaming });
    });
    const outcome: Outcome = result.success
      ? {
          answer: {
            outputType: parseCopilotResponse(result.content).outputType,
            content: result.content,
          },
        }
      : { error: result.errorMessage, explanation: result.explanation };
    saveToHistory(ctx, request, { startedAt, screenshot: screenshots[0] ?? null, outcome });
    // The account counts questions, and its page shows how many are left.
    if (result.success) ctx.syncAccountProfile().catch(() => {});
    return end(sessionId, outcome, result.llmDiagnostics);
  });
}

/** The last word on a question, to the conversation and to whoever asked. */
function end(
  sessionId: number,
  outcome: Outcome,
  llmDiagnostics?: LlmDiagnostics,
): OperationResult {
  const failed = "error" in outcome;
  sendToPanelSession("panel-llm-result", {
    sessionId,
    transport: "request",
    ...(failed ? failAnswer(outcome.explanation) : completeAnswer(outcome.answer)),
    ...(llmDiagnostics ? { llmDiagnostics } : {}),
  });
  return failed ? { success: false, error: outcome.error } : { success: true };
}

/** An answer counts, whether or not it could be remembered. */
function saveToHistory(
  ctx: IpcHandlerContext,
  request: CopilotChatSubmitRequest,
  asked: { startedAt: string; screenshot: string | null; outcome: Outcome },
): void {
  if (!hasEntitlement(ctx, "historyAccess")) return;
  const { conversationHistory, editedTranscript, windowInfo } = request;
  // How a conversation began belongs to its first question; every other speaks for itself.
  const seed = conversationHistory.length === 0 ? request.historyContext : null;
  const { outcome } = asked;
  try {
    // Under an id of its own: the recording that a chat began with may have an entry already.
    const entry = buildHistoryEntryPayload({
      mode: "copilot-chat",
      executionMode: "cloud",
      startedAt: seed?.startedAt || asked.startedAt,
      completedAt: new Date().toISOString(),
      originalText: seed?.transcriptRaw || editedTranscript,
      ...("error" in outcome
        ? { status: "error", errorMessage: outcome.error }
        : { status: "success", finalText: outcome.answer.content }),
      windowInfo: windowInfo ?? seed?.windowInfo,
      audio: seed?.audio,
      audioDurationMs: seed?.audioDurationMs ?? undefined,
      screenshotDataUrl: asked.screenshot ?? seed?.screenshotDataUrl,
    });
    insertHistoryEntry(ctx, entry);
  } catch (error) {
    console.error("Failed to persist Copilot Chat history entry:", errorMessage(error));
  }
}
