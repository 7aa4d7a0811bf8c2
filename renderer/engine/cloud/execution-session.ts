import { REALTIME_PCM_SAMPLE_RATES } from "../../../src/shared/audio/pcm-wav.ts";
import type {
  ExecutionFallback,
  ExecutionSession,
  ExecutionTransport,
  V2WorkflowInput,
} from "../../../src/shared/cloud/protocol.ts";
import { runtimeState } from "../../../src/shared/engine/runtime-adapter.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { untilAborted } from "../../../src/shared/until-aborted.ts";

interface ExecutionSessionOptions {
  task: string;
  traceId?: string;
  signal?: AbortSignal | null;
  input?: V2WorkflowInput;
  forceTransport?: ExecutionTransport;
  fallback?: ExecutionFallback;
}

const UPLOAD_ENCODINGS: readonly unknown[] = ["ogg_opus", "pcm_wav"];

const abortError = () =>
  new DOMException("Cloud execution session request was aborted.", "AbortError");

/** The shell puts the channel before a failure's name and text, and hands on nothing else. */
const REMOTE_FAILURE = /^Error invoking remote method '.*?': (?:Error: |([a-z][a-z0-9_]*): )?/;

function toServiceFailure(error: unknown): Error {
  const text = errorMessage(error);
  const name = REMOTE_FAILURE.exec(text)?.[1] ?? "";
  const [, status] = /^http_(\d+)$/.exec(name) ?? [];
  const facts = status ? { code: "", status: Number(status) } : { code: name };
  return Object.assign(new Error(text.replace(REMOTE_FAILURE, "")), facts);
}

/** Whether the service said no, and would again. A request that only went astray has no code. */
export function isServiceRefusal(failure: unknown): boolean {
  const { code } = Object(failure) as { code?: unknown };
  return typeof code === "string" && code !== "";
}

function isSupportedAudio({ audioFormat }: ExecutionSession): boolean {
  return (
    audioFormat?.encoding === "pcm_s16le" &&
    audioFormat.channels === 1 &&
    REALTIME_PCM_SAMPLE_RATES.some((rate) => rate === audioFormat.sampleRateHz)
  );
}

function checkSession(session: ExecutionSession): ExecutionSession {
  if (!session?.sessionToken) {
    throw new Error("Cloud execution session response did not include a session token.");
  }
  if (!session.executionId) {
    throw new Error("Cloud execution session response did not include an execution ID.");
  }
  if (session.schemaVersion !== 2) {
    throw new Error("Cloud AI session response used an unsupported schema version.");
  }
  if (!isSupportedAudio(session)) {
    throw new Error("Cloud execution session used an unsupported audio format.");
  }
  if (session.transport === "batch" && !UPLOAD_ENCODINGS.includes(session.batchUploadEncoding)) {
    throw new Error("Cloud batch session did not include a supported upload encoding.");
  }
  return session;
}

/** Asks the service for leave to send one voice request, and how to send it. */
export async function createCloudExecutionSession({
  task,
  traceId = "",
  signal = null,
  input,
  forceTransport,
  fallback,
}: ExecutionSessionOptions): Promise<ExecutionSession> {
  if (!runtimeState.authState.entitlements.cloudAccess) {
    throw Object.assign(new Error("Sign in to use cloud execution."), { code: "unauthorized" });
  }
  const executionTask = task.trim();
  if (!executionTask) throw new Error("Execution session task is required.");
  if (signal?.aborted) throw abortError();
  const { createExecutionSession } = bridge();
  if (!createExecutionSession) throw new Error("Desktop execution gateway is unavailable.");

  const request = createExecutionSession({
    task: executionTask,
    ...(traceId.trim() && { traceId: traceId.trim() }),
    ...(input && { input }),
    ...(forceTransport && { forceTransport }),
    ...(fallback && { fallback }),
  }).catch((error: unknown) => {
    throw toServiceFailure(error);
  });
  const session = checkSession(
    await (signal ? untilAborted(request, signal, abortError) : request),
  );
  const { workflow, transport, audioEncoding, audioFormat, wsUrl } = session;
  console.info(
    "[execution-session] session created",
    JSON.stringify({
      workflow,
      transport,
      audioEncoding,
      sampleRateHz: audioFormat?.sampleRateHz,
      hasSocketAddress: Boolean(wsUrl),
    }),
  );
  return session;
}
