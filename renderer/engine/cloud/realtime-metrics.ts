import type { RealtimeTransportMetrics } from "../../../src/shared/cloud/protocol.ts";

const SLOW_ACK_MS = 250;
const VERY_SLOW_ACK_MS = 1000;

const round = (value: number): number => Math.round(value);

function percentile(sorted: readonly number[], share: number): number | null {
  const value = sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))];
  return value === undefined ? null : round(value);
}

function summarize(samples: readonly number[]) {
  const sorted = [...samples].sort((a, b) => a - b);
  const sum = sorted.reduce((total, value) => total + value, 0);
  return {
    count: sorted.length,
    average: sorted.length > 0 ? round(sum / sorted.length) : null,
    p50: percentile(sorted, 0.5),
    p95: percentile(sorted, 0.95),
    max: percentile(sorted, 1),
    over: (limit: number) => sorted.filter((value) => value > limit).length,
  };
}

/** What the connection was like, for the latency report. Only times and counts. */
export function createRealtimeMetrics() {
  const ackTimes: number[] = [];
  const heartbeatTimes: number[] = [];
  const partialLags: number[] = [];
  const once: Partial<RealtimeTransportMetrics> = {};
  let audioChunksSent = 0;
  let audioChunksAcknowledged = 0;
  let audioBytesSent = 0;
  let unackedAudioMsMax = 0;
  let unackedAudioMsAtStop: number | null = null;
  let silenceMsMax = 0;
  let degradedCount = 0;
  let degradedMs = 0;
  let degradedSinceMs: number | null = null;
  let degradedAtStop = false;

  return {
    noteOnce(
      key: "websocketConnectMs" | "authHandshakeMs" | "providerReadyAfterAuthMs",
      durationMs: number,
    ) {
      once[key] ??= round(durationMs);
    },
    noteSent(bytes: number) {
      audioChunksSent += 1;
      audioBytesSent += bytes;
    },
    noteAcknowledged(roundTripMs: number) {
      audioChunksAcknowledged += 1;
      ackTimes.push(roundTripMs);
    },
    noteHeartbeat: (roundTripMs: number) => heartbeatTimes.push(roundTripMs),
    notePartialLag: (lagMs: number) => partialLags.push(lagMs),
    noteLink(
      link: { unackedAudioMs: number; silenceMs: number; isDegraded: boolean },
      now: number,
    ) {
      unackedAudioMsMax = Math.max(unackedAudioMsMax, link.unackedAudioMs);
      silenceMsMax = Math.max(silenceMsMax, link.silenceMs);
      if (link.isDegraded && degradedSinceMs === null) {
        degradedSinceMs = now;
        degradedCount += 1;
      } else if (!link.isDegraded && degradedSinceMs !== null) {
        degradedMs += now - degradedSinceMs;
        degradedSinceMs = null;
      }
    },
    noteStop(unackedAudioMs: number) {
      unackedAudioMsAtStop = round(unackedAudioMs);
      degradedAtStop = degradedSinceMs !== null;
    },
    summarize(now: number): RealtimeTransportMetrics {
      const acks = summarize(ackTimes);
      const heartbeats = summarize(heartbeatTimes);
      const lags = summarize(partialLags);
      return {
        websocketConnectMs: once.websocketConnectMs ?? null,
        authHandshakeMs: once.authHandshakeMs ?? null,
        providerReadyAfterAuthMs: once.providerReadyAfterAuthMs ?? null,
        audioChunksSent,
        audioChunksAcknowledged,
        audioBytesSent,
        audioAckSampleCount: acks.count,
        audioAckRttAverageMs: acks.average,
        audioAckRttP50Ms: acks.p50,
        audioAckRttP95Ms: acks.p95,
        audioAckRttMaxMs: acks.max,
        audioAckRttOver250Ms: acks.over(SLOW_ACK_MS),
        audioAckRttOver1000Ms: acks.over(VERY_SLOW_ACK_MS),
        heartbeatSampleCount: heartbeats.count,
        heartbeatRttP50Ms: heartbeats.p50,
        heartbeatRttP95Ms: heartbeats.p95,
        heartbeatRttMaxMs: heartbeats.max,
        unackedAudioMsMax: round(unackedAudioMsMax),
        unackedAudioMsAtStop,
        silenceMsMax: round(silenceMsMax),
        degradedCount,
        degradedMs: round(degradedMs + (degradedSinceMs === null ? 0 : now - degradedSinceMs)),
        partialLagSampleCount: lags.count,
        partialLagP50Ms: lags.p50,
        partialLagP95Ms: lags.p95,
        partialLagMaxMs: lags.max,
        degradedAtStop,
      };
    },
  };
}
