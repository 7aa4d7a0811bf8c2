/*
 * Sends a Copilot question to the cloud in writing and turns success and failure alike into one
 * result object. Both exported functions go through askInWriting and differ in how they read the
 * reply: piece by piece from a stream, or whole as JSON. One abort signal covers the request and
 * the reading. The diagnostics are created before the request and filled in along the way, so a
 * failure still carries what was known by then.
 */
import {
  CLOUD_PATHS,
  type CloudTextRequest,
  type V2Result,
  type V2WorkflowInput,
} from "../../shared/cloud/protocol.ts";
import { createLlmDiagnostics } from "../../shared/copilot/llm-diagnostics.ts";
import type { CopilotAnswer, LlmDiagnostics } from "../../shared/copilot/panel-messages.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { fieldsOf } from "../../shared/value-kinds.ts";
import { resolveCloudAuthHeaders, runWithCloudAuthRetry } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { electronNetFetch } from "../cloud/cloud-fetch.ts";
import { consumeSseResponse } from "../cloud/sse-response.ts";
import { resolveCloudAddress } from "./cloud-address.ts";
import { CloudRefusal, explainMissingAnswer, refuseFailedResponse } from "./cloud-refusal.ts";
import { toDiagnosticsJson } from "./llm-diagnostics.ts";
import { limitSilence } from "./silence-limit.ts";

/** Until the answer begins. */
const DEFAULT_CLOUD_LLM_REQUEST_TIMEOUT_MS = 30_000;

type CopilotInput = Extract<V2WorkflowInput, { workflow: "copilot" }>;

type CopilotTextAnswer =
  | ({ success: true; llmDiagnostics: LlmDiagnostics } & CopilotAnswer)
  | {
      success: false;
      errorMessage: string;
      /** The same for people. */
      explanation: string;
      llmDiagnostics: LlmDiagnostics;
    };

/** Asks the cloud a question in writing. Never throws: a failure is an answer too. */
export const runCopilotLlmStream = (
  ctx: IpcHandlerContext,
  input: CopilotInput,
  onToken: (text: string) => void,
): Promise<CopilotTextAnswer> =>
  askInWriting(ctx, input, { accept: "text/event-stream" }, async (response, hearPiece) => {
    const result = await consumeSseResponse(response, {
      onToken: ({ text }) => {
        // Comes before onToken, so the wait starts anew before the receiver does its own work with
        // the piece.
        hearPiece();
        onToken(text);
      },
    });
    if (isCopilotResult(result)) return result;
    throw new Error("Cloud Copilot stream returned an invalid V2 terminal result.");
  });

/** The same for an answer that nobody reads before it is whole. */
export const runCopilotLlm = (
  ctx: IpcHandlerContext,
  input: CopilotInput,
): Promise<CopilotTextAnswer> =>
  askInWriting(ctx, input, {}, async (response) => {
    // Typed as unknown because json() gives any, which would let an unchecked body pass as a
    // result. No piece is reported here, so the 30 seconds have to do for the whole reply.
    const result: unknown = await response.json();
    if (isCopilotResult(result)) return result;
    throw new Error("Cloud Copilot returned an invalid V2 result.");
  });

async function askInWriting(
  ctx: IpcHandlerContext,
  input: CopilotInput,
  headers: Record<string, string>,
  readResult: (response: Response, hearPiece: () => void) => Promise<V2Result>,
): Promise<CopilotTextAnswer> {
  // A missing context or screen counts as no images.
  const llmDiagnostics = createLlmDiagnostics((input.context?.screen?.images.length ?? 0) > 0);
  llmDiagnostics.requestPayloadJson = toDiagnosticsJson(summarize(input));
  const { signal, hearPiece, end } = limitSilence(DEFAULT_CLOUD_LLM_REQUEST_TIMEOUT_MS);
  try {
    const response = await post(ctx, input, headers, signal);
    // Noted before the refusal check throws, so the diagnostics of a failed request show its
    // status too.
    llmDiagnostics.httpStatus = response.status;
    await refuseFailedResponse(response);
    const result = await readResult(response, hearPiece);
    llmDiagnostics.model = modelOf(result);
    llmDiagnostics.responsePayloadJson = toDiagnosticsJson(result);
    const { content, delivery } = result.output;
    // Trimmed for this test only; the content is returned with its spaces.
    if (!trimmed(content)) throw new Error("No content returned by LLM copilot.");
    const outputType = delivery === "display" ? "display" : "paste";
    return { success: true, outputType, content, llmDiagnostics };
  } catch (error) {
    // Only a refusal carries the body that the service sent; after another kind of failure the
    // payload is null.
    llmDiagnostics.responsePayloadJson =
      error instanceof CloudRefusal ? toDiagnosticsJson(error.body) : null;
    // Asks the signal and not the error, since an aborted request or read can fail with an error
    // that says nothing of the time limit.
    const failure = signal.aborted ? new Error("LLM request timed out.") : error;
    llmDiagnostics.errorMessage = errorMessage(failure);
    return {
      success: false,
      errorMessage: llmDiagnostics.errorMessage,
      explanation: explainMissingAnswer(failure),
      llmDiagnostics,
    };
  } finally {
    // Runs after success and failure alike, so the limit doesn't outlive its request.
    end();
  }
}

async function post(
  ctx: IpcHandlerContext,
  input: CopilotInput,
  headers: Record<string, string>,
  signal: AbortSignal,
): Promise<Response> {
  // Throws before anything is sent when no address is configured; the catch in askInWriting makes
  // a failed answer of it.
  const address = resolveCloudAddress(ctx, CLOUD_PATHS.text, "LLM");
  // Made once, outside the callback, so a repeated attempt carries the same id.
  const requestId = `desktop-${Date.now()}-${Math.random().toString(36).slice(2)}`;
  const body: CloudTextRequest = { requestId, input };
  // The sign-in headers are read inside the callback, so a retry picks up the new token. They are
  // spread last and win over a header of the same name.
  return runWithCloudAuthRetry(ctx, () =>
    electronNetFetch(address, {
      method: "POST",
      headers: { ...headers, "content-type": "application/json", ...resolveCloudAuthHeaders(ctx) },
      body: JSON.stringify(body),
      signal,
    }),
  );
}

/**
 * Guards what askInWriting takes for granted: an unknown delivery, for one, would otherwise be
 * treated as "paste" there.
 */
function isCopilotResult(value: unknown): value is V2Result {
  const { schemaVersion, workflow, output } = fieldsOf(value);
  const { kind, delivery } = fieldsOf(output);
  const isKnownDelivery = delivery === "insert" || delivery === "display";
  return schemaVersion === 2 && workflow === "copilot" && kind === "text" && isKnownDelivery;
}

/**
 * The model may be a plain string or an object with the name under llm.
 */
function modelOf({ model }: V2Result): string {
  return trimmed(model) || trimmed(fieldsOf(model).llm);
}

/** What was asked for, without a word of it. */
function summarize({
  workflow,
  interaction,
  instruction,
  allowedDeliveries,
  context,
}: CopilotInput) {
  // These names, like the instruction, leave only flags and counts behind: "What is this?" becomes
  // true and 13.
  const { processName, windowTitle } = context?.app ?? {};
  return {
    workflow,
    interaction,
    instructionPresent: Boolean(instruction),
    instructionChars: instruction?.length ?? 0,
    allowedDeliveries,
    hasAppContext: Boolean(processName || windowTitle),
    hasSelectedText: Boolean(context?.editor?.selectedText),
    screenshotCount: context?.screen?.images.length ?? 0,
    conversationCount: context?.conversation?.length ?? 0,
  };
}
