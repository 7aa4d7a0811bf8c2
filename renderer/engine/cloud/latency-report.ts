import type {
  RealtimeTransportMetrics,
  VoiceLatencyReport,
} from "../../../src/shared/cloud/protocol.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";

const DAY_MS = 86_400_000;
const MAX_EXECUTION_ID_LENGTH = 80;
const MAX_TRIGGER_LENGTH = 64;
const OUTCOMES = ["running", "success", "error", "canceled"] as const;

type Durations = Record<string, number | null>;
type Fallback = NonNullable<VoiceLatencyReport["fallback"]>;

/** The latency diagnostic of a finished request, as far as the service may know it. */
interface LatencyDiagnostic {
  requestId: string;
  transport: string;
  start: Durations;
  stop: Durations;
  delivery: { method: string; success: boolean };
  realtime: RealtimeTransportMetrics;
  fallback: Record<string, unknown> | null;
}

const cut = (value: unknown, length: number): string =>
  typeof value === "string" ? value.slice(0, length) : "";

function buildFallback(fallback: Record<string, unknown>): Fallback {
  const durationMs = Number(fallback.durationMs);
  return {
    parentExecutionId: cut(fallback.parentExecutionId, MAX_EXECUTION_ID_LENGTH),
    fallbackExecutionId: cut(fallback.fallbackExecutionId, MAX_EXECUTION_ID_LENGTH),
    reason: fallback.reason === "realtime_transport" ? "realtime_transport" : "",
    trigger: cut(fallback.trigger, MAX_TRIGGER_LENGTH),
    durationMs: Number.isFinite(durationMs) ? Math.min(DAY_MS, Math.max(0, durationMs)) : 0,
    outcome: OUTCOMES.find((outcome) => outcome === fallback.outcome) ?? "error",
  };
}

function buildVoiceLatencyReport(diagnostic: LatencyDiagnostic): VoiceLatencyReport {
  const { requestId, transport, start, stop, delivery, realtime, fallback } = diagnostic;
  return {
    requestId,
    transport,
    start: { ...start },
    stop: { ...stop },
    delivery: { method: delivery.method, success: delivery.success },
    realtime: { ...realtime },
    fallback: fallback && buildFallback(fallback),
  };
}

/** Sent once and forgotten: a report that is lost is no loss to the user. */
export function sendVoiceLatencyReport(diagnostic: LatencyDiagnostic): void {
  const value = JSON.stringify(buildVoiceLatencyReport(diagnostic));
  const headers = { "content-type": "application/json" };
  bridge()
    .voiceLatencyReport({ url: "", method: "POST", headers, body: { kind: "text", value } })
    .catch(() => {});
}
