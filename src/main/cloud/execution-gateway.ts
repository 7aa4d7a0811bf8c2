import { randomUUID } from "node:crypto";
import { app } from "electron";
import {
  CLOUD_PATHS,
  type CloudErrorBody,
  type ExecutionSession,
  type ExecutionSessionBody,
  type ExecutionSessionRequest,
  type ExecutionTask,
  UPDATE_REQUIRED_MESSAGE,
  type V2WorkflowInput,
  workflowInputForTask,
} from "../../shared/cloud/protocol.ts";
import { combineUrl } from "../../shared/cloud/service-address.ts";
import { parseJsonSafe } from "../../shared/parse-json-safe.ts";
import { resolveCloudAuthHeaders, runWithCloudAuthRetry } from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { createInstallationIdStore } from "../telemetry/installation-id.ts";
import { electronNetFetch, UPGRADE_REQUIRED_STATUS } from "./cloud-fetch.ts";

const SESSION_TIMEOUT_MS = 15_000;
const AUTH_WAIT = { maxWaitMs: 5_000, minRemainingMs: 30_000 };
const MAX_VERSION_CHARS = 64;
const TASKS: readonly string[] = ["transcription", "dictation", "copilot"];

/** Opens the cloud session under which a voice request sends its audio. */
export function register(ctx: IpcHandlerContext, registry: IpcRegistry): void {
  const installation = createInstallationIdStore(app.getPath("userData"));
  const unsavedId = randomUUID();

  /** A full disk has no room for a new one, and must keep nobody from speaking. */
  function getInstallationId(): string {
    try {
      return installation.get();
    } catch {
      return unsavedId;
    }
  }

  async function create(payload: ExecutionSessionRequest): Promise<ExecutionSession> {
    const startedAtMs = Date.now();
    const policy = ctx.getRuntimePolicy();
    const client = {
      installationId: getInstallationId(),
      appVersion: policy.appVersion.slice(0, MAX_VERSION_CHARS),
    };
    const body: ExecutionSessionBody = {
      schemaVersion: 2,
      requestId: payload.traceId || payload.requestId || randomUUID(),
      input: withClient(payload.input ?? workflowInputForTask(executionTask(payload.task)), client),
      ...readTransport(payload.forceTransport),
      ...(payload.fallback ? { fallback: payload.fallback } : {}),
    };
    const post = () =>
      electronNetFetch(combineUrl(policy.cloud.baseUrl, CLOUD_PATHS.session), {
        method: "POST",
        headers: { ...resolveCloudAuthHeaders(ctx), "content-type": "application/json" },
        body: JSON.stringify(body),
        signal: AbortSignal.timeout(SESSION_TIMEOUT_MS),
      });

    await ctx.ensureFreshCloudAuth(AUTH_WAIT);
    const response = await runWithCloudAuthRetry(ctx, post);
    const answer = parseJsonSafe(await response.text());
    if (!response.ok) throw toFailure(response.status, answer);
    // Not checked here: the engine, which uses it, refuses an answer that lacks anything.
    const session = answer as ExecutionSession;
    const fetched = {
      name: "execution_session_fetch",
      startedAt: new Date(startedAtMs).toISOString(),
      completedAt: new Date().toISOString(),
      durationMs: Date.now() - startedAtMs,
    };
    return { ...session, traceDetails: [...(session?.traceDetails ?? []), fetched] };
  }

  ctx.cloudExecutionGateway = { create };
  registry.handle("execution-session-create", (_sender, payload) => create(payload));
}

function executionTask(task: string): ExecutionTask {
  if (TASKS.includes(task)) return task as ExecutionTask;
  throw new Error("Unsupported execution session task.");
}

function withClient(
  input: V2WorkflowInput,
  client: { installationId: string; appVersion: string },
): V2WorkflowInput {
  return { ...input, context: { ...input.context, client } };
}

function readTransport(value?: string): Pick<ExecutionSessionBody, "forceTransport"> {
  return value === "batch" || value === "realtime" ? { forceTransport: value } : {};
}

/**
 * All that a page gets of a failure is its name and its text: what the service says of it goes as the
 * name. One that is out of order has refused nothing, whatever code it sends.
 */
function toFailure(status: number, answer: unknown): Error {
  const failure = new Error(failureText(status, answer));
  const { code } = (answer ?? {}) as CloudErrorBody;
  const name = status >= 500 ? `http_${status}` : code;
  return Object.assign(failure, { status }, name && { name });
}

function failureText(status: number, answer: unknown): string {
  if (status === UPGRADE_REQUIRED_STATUS) return UPDATE_REQUIRED_MESSAGE;
  const { error, message } = (answer ?? {}) as CloudErrorBody;
  const text = error ?? message;
  return typeof text === "string" && text
    ? text
    : `Cloud execution session request failed (${status}).`;
}
