/*
 * Opens voice sessions for the development service and recognises them again by their token. The
 * claims are settled once, sealed into the token and repeated in the answer, so the client and
 * whoever reads the token back work from the same values. No session is remembered here: what is
 * later known of one comes out of its token.
 */
import { randomUUID } from "node:crypto";
import {
  CLOUD_PATHS,
  type ExecutionSessionAnswer,
  type ExecutionSessionBody,
  type ExecutionTask,
  type ExecutionTransport,
  type V2WorkflowInput,
} from "../../src/shared/cloud/protocol.ts";
import type { Script } from "./scripted.ts";
import { openToken, sealToken } from "./sealed-token.ts";

export type SessionClaims = {
  executionId: string;
  userId: string;
  requestId: string;
  task: ExecutionTask;
  transport: ExecutionTransport;
  sampleRateHz: 16000 | 24000;
  expiresAtMs: number;
};

/**
 * Copilot is decided first, whatever the operation; of the rest, everything but "transcribe"
 * counts as dictation.
 */
export function taskOf(input: V2WorkflowInput): ExecutionTask {
  if (input.workflow === "copilot") return "copilot";
  return input.operation === "transcribe" ? "transcription" : "dictation";
}

export function openSession(
  body: ExecutionSessionBody,
  userId: string,
  script: Script,
  origin: string,
): ExecutionSessionAnswer {
  const claims: SessionClaims = {
    executionId: randomUUID(),
    userId,
    requestId: body.requestId,
    task: taskOf(body.input),
    transport: body.forceTransport ?? script.transport,
    sampleRateHz: script.sampleRateHz,
    expiresAtMs: Date.now() + script.sessionLifetimeMs,
  };
  // Only the leading `http` is replaced, so `https` keeps its s and becomes `wss`.
  const ofTransport =
    claims.transport === "batch"
      ? { batchUploadEncoding: script.uploadEncoding }
      : { wsUrl: `${origin.replace(/^http/, "ws")}${CLOUD_PATHS.realtime}` };
  return {
    schemaVersion: 2,
    executionId: claims.executionId,
    sessionToken: sealToken("execution", claims),
    expiresAt: new Date(claims.expiresAtMs).toISOString(),
    requestId: claims.requestId,
    workflow: body.input.workflow,
    transport: claims.transport,
    audioEncoding: "binary",
    audioFormat: { encoding: "pcm_s16le", sampleRateHz: claims.sampleRateHz, channels: 1 },
    ...ofTransport,
  };
}

export function readSessionToken(token: string): SessionClaims | null {
  const claims = openToken<SessionClaims>("execution", token);
  // Null also means expired, and a token is expired from the very millisecond it names.
  return claims && claims.expiresAtMs > Date.now() ? claims : null;
}
