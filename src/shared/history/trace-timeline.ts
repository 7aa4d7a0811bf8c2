import type { VoiceSessionTask } from "../engine/voice-types.ts";
import type { TraceDetail } from "./trace-detail.ts";

type TraceStatus = "running" | "success" | "warning" | "error" | "cancelled";

/** The request in progress, from the end of its recording on. The recorder keeps it up to date. */
export interface LiveTraceRun {
  requestId: string;
  mode: VoiceSessionTask;
  status: TraceStatus;
  startedAtMs: number;
  completedAtMs: number | null;
  triggerSource: string;
  triggerHotkey: string;
  triggerEvent: string;
  /** The request's own list, which still grows. */
  traceDetails: TraceDetail[];
}

type MilestoneState = "done" | "pending" | "not_reached" | "running" | "failed";

interface TraceMilestoneStage extends TraceDetail {
  /** Stages that ran at the same time lie in different lanes, counted from 0. */
  parallelLane: number;
  isParallel: boolean;
}

interface TraceMilestone {
  key: string;
  label: string;
  startedAt: string;
  completedAt: string;
  durationMs: number;
  state: MilestoneState;
  details: TraceMilestoneStage[];
}

interface TraceTimeline {
  startedAt: string;
  completedAt: string;
  durationMs: number;
  status: TraceStatus;
  /** The six steps of a request in their order, then the total. */
  milestones: TraceMilestone[];
  details: TraceDetail[];
}

interface TracePanelMilestone {
  key: string;
  label: string;
  state: MilestoneState;
  durationText: string;
  offsetPct: number;
  widthPct: number;
  rows: { label: string; durationText: string }[];
}

/** A request's time without the time that the user spoke: what is left is what can be improved. */
export interface TracePanelSnapshot {
  /** Empty before the first request. */
  requestId: string;
  metaText: string;
  message: string;
  legend: string;
  milestones: TracePanelMilestone[];
  ticks: { pct: number; label: string }[];
  totalDurationMs: number;
}

const PRESS_STAGE = "trigger_to_record_start";
const RECORDING_STAGE = "recording_capture";
const TICK_PERCENTAGES = [0, 25, 50, 75, 100];
const LEGEND =
  "Recording duration is intentionally excluded. Request sent = desktop auth/fetch/response-body wait. " +
  "Cloudflare responded = server processing. Output delivered = local response parse, post-process, and paste.";

const MILESTONES = [
  { key: "hotkey_pressed", label: "Hotkey pressed", stages: /^trigger_to_record_start$/ },
  {
    key: "recording_started",
    label: "Recording started",
    stages: /^(?:microphone_permission|media_recorder_init)$/,
  },
  {
    key: "recording_stopped_prepare_send",
    label: "Recording stopped / prepare send",
    stages: /^(?:audio_blob_build$|audio_bytes_prepare$|prefetch_|copilot_.*_wait$)/,
  },
  {
    key: "request_sent",
    label: "Request sent",
    stages: /^desktop_cloud_(?:auth_|fetch_attempt_|response_body_read$)/,
  },
  { key: "cloudflare_responded", label: "Cloudflare responded", stages: /^cf_/ },
  // Whatever no other milestone claims happened after the answer.
  { key: "output_delivered", label: "Output delivered", stages: /(?:)/ },
] as const;

interface Span {
  startMs: number;
  endMs: number;
}
type Stage = Span & { name: string };

export function buildTraceTimeline(run: {
  startedAtMs?: number | null;
  completedAtMs?: number | null;
  status?: TraceStatus;
  detailTimings?: readonly TraceDetail[];
}): TraceTimeline {
  const { status = "running" } = run;
  const stages = sincePress(readStages(run.detailTimings ?? []));
  const total: Span = {
    startMs: finite(run.startedAtMs) ?? stages[0]?.startMs ?? Date.now(),
    endMs: finite(run.completedAtMs) ?? stages.at(-1)?.endMs ?? Date.now(),
  };

  const recordedUntilMs = Math.max(
    ...stages.filter(({ name }) => name === RECORDING_STAGE).map(({ endMs }) => endMs),
  );
  let cursorMs = total.startMs;
  let answeredAtMs = 0;
  const milestones = MILESTONES.map(({ key, label }): TraceMilestone => {
    const own = stages.filter((stage) => getMilestoneKey(stage, recordedUntilMs) === key);
    const span =
      own.length > 0
        ? {
            startMs: Math.min(...own.map((stage) => stage.startMs)),
            endMs: Math.max(...own.map((stage) => stage.endMs)),
          }
        : { startMs: cursorMs, endMs: cursorMs };
    // Some stages last from before the request to the text: what it took is not told twice.
    if (key === "output_delivered") {
      span.startMs = Math.min(Math.max(span.startMs, answeredAtMs), span.endMs);
    }
    if (key === "request_sent" && own.length > 0) answeredAtMs = span.endMs;
    cursorMs = Math.max(cursorMs, span.endMs);
    const missing = status === "error" ? "not_reached" : "pending";
    const state = own.length > 0 ? "done" : missing;
    return { key, label, ...writeSpan(span), state, details: assignLanes(own) };
  });

  const totalStates: Partial<Record<TraceStatus, MilestoneState>> = {
    error: "failed",
    running: "running",
  };
  milestones.push({
    key: "total",
    label: "Total",
    ...writeSpan(total),
    state: totalStates[status] ?? "done",
    details: [],
  });
  return { ...writeSpan(total), status, milestones, details: stages.map(writeStage) };
}

export function buildSnapshotFromTrace(trace: LiveTraceRun | null): TracePanelSnapshot {
  const requestId = trace?.requestId ?? "";
  const empty = { requestId, legend: "", milestones: [], ticks: [], totalDurationMs: 0 };
  if (!trace) return { ...empty, metaText: "No trace yet.", message: "No trace yet." };

  const { startedAtMs, completedAtMs, status, traceDetails } = trace;
  const timeline = buildTraceTimeline({
    startedAtMs,
    completedAtMs,
    status,
    detailTimings: traceDetails,
  });
  const window = findProcessingWindow(timeline.milestones);
  const recordings = mergeSpans(
    readStages(traceDetails).filter((stage) => stage.name === RECORDING_STAGE),
  );
  const processingMsUntil = (timeMs: number) =>
    timeMs - window.startMs - overlapMs(recordings, { startMs: window.startMs, endMs: timeMs });

  const processingMs = Math.max(0, processingMsUntil(window.endMs));
  const metaText = describeRun(trace, processingMs);
  if (window.endMs <= window.startMs) {
    return { ...empty, metaText, message: "Tracing in progress...", legend: LEGEND };
  }

  const totalDurationMs = Math.max(1, processingMs);
  const drawn = timeline.milestones.filter(({ key }) => key !== "total");
  return {
    requestId,
    metaText,
    message: "",
    legend: LEGEND,
    milestones: drawn.map((milestone) => {
      const startMs = processingMsUntil(Date.parse(milestone.startedAt));
      const endMs = processingMsUntil(Date.parse(milestone.completedAt));
      return {
        key: milestone.key,
        label: milestone.label,
        state: milestone.state,
        durationText: formatDuration(endMs - startMs),
        offsetPct: (Math.max(0, startMs) / totalDurationMs) * 100,
        widthPct: Math.max(1, (Math.max(1, endMs - startMs) / totalDurationMs) * 100),
        rows: milestone.details.map(describeStage),
      };
    }),
    ticks: TICK_PERCENTAGES.map((pct) => ({
      pct,
      label: formatDuration(Math.round((totalDurationMs * pct) / 100)),
    })),
    totalDurationMs,
  };
}

export function formatDuration(ms: unknown): string {
  if (typeof ms !== "number" || !Number.isFinite(ms) || ms < 0) return "n/a";
  return ms < 1000 ? `${Math.round(ms)}ms` : `${(ms / 1000).toFixed(2)}s`;
}

export function formatStageName(value: unknown): string {
  if (typeof value !== "string" || !value.trim()) return "Unknown Stage";
  return value
    .replace(/[_\-\s]+/g, " ")
    .trim()
    .replace(/(?<=^| )\S/g, (first) => first.toUpperCase());
}

function getMilestoneKey({ name, startMs }: Stage, recordedUntilMs: number): string | null {
  if (name === RECORDING_STAGE) return null;
  const key = MILESTONES.find(({ stages }) => stages.test(name))?.key ?? null;
  // While somebody still speaks, connections are made and the context is read, but nothing is written.
  const isEarly = key === "output_delivered" && startMs < recordedUntilMs;
  return isEarly ? "recording_started" : key;
}

/** Sorted by start. The duration that a stage claims is not trusted. */
function readStages(details: readonly TraceDetail[]): Stage[] {
  return details
    .map(({ name, startedAt, completedAt }) => ({
      name: name.trim(),
      startMs: Date.parse(startedAt),
      endMs: Date.parse(completedAt),
    }))
    .filter(({ name, startMs, endMs }) => name && !Number.isNaN(startMs + endMs))
    .sort((a, b) => a.startMs - b.startMs);
}

/** A session may have been fetched long before the press: its user waited for none of that. */
function sincePress(stages: readonly Stage[]): Stage[] {
  const press = stages.find(({ name }) => name === PRESS_STAGE);
  if (!press) return [...stages];
  return stages
    .filter(({ endMs }) => endMs >= press.startMs)
    .map((stage) => ({ ...stage, startMs: Math.max(stage.startMs, press.startMs) }));
}

/** Touching is no overlap. */
function assignLanes(stages: readonly Stage[]): TraceMilestoneStage[] {
  const lanes: Stage[] = [];
  return stages.map((stage) => {
    const free = lanes.findIndex(
      (last) => last.endMs <= stage.startMs || stage.endMs <= last.startMs,
    );
    const parallelLane = free === -1 ? lanes.length : free;
    lanes[parallelLane] = stage;
    return { ...writeStage(stage), parallelLane, isParallel: parallelLane > 0 };
  });
}

function findProcessingWindow(milestones: readonly TraceMilestone[]): Span {
  const byKey = new Map(milestones.map((milestone) => [milestone.key, milestone]));
  const startMs = Date.parse(byKey.get("hotkey_pressed")?.startedAt ?? "");
  const endMs = Date.parse(byKey.get("output_delivered")?.completedAt ?? "");
  if (endMs >= startMs) return { startMs, endMs };
  const total = byKey.get("total");
  return {
    startMs: Date.parse(total?.startedAt ?? ""),
    endMs: Date.parse(total?.completedAt ?? ""),
  };
}

function mergeSpans(sorted: readonly Span[]): Span[] {
  const merged: Span[] = [];
  for (const { startMs, endMs } of sorted) {
    const previous = merged.at(-1);
    if (previous && startMs <= previous.endMs) previous.endMs = Math.max(previous.endMs, endMs);
    else merged.push({ startMs, endMs });
  }
  return merged;
}

function overlapMs(spans: readonly Span[], within: Span): number {
  return spans.reduce((sum, { startMs, endMs }) => {
    const from = Math.max(startMs, within.startMs);
    return sum + Math.max(0, Math.min(endMs, within.endMs) - from);
  }, 0);
}

function describeRun(trace: LiveTraceRun, processingMs: number): string {
  const hotkey = trace.triggerHotkey ? `, hotkey=${trace.triggerHotkey}` : "";
  return [
    `req=${trace.requestId || "n/a"}`,
    `mode=${trace.mode || "transcription"}`,
    `status=${trace.status || "running"}`,
    `source=${trace.triggerSource || "unknown"}${hotkey}`,
    `processing_total(excl_recording)=${formatDuration(processingMs)}`,
  ].join(" | ");
}

function describeStage({ name, durationMs, isParallel, parallelLane }: TraceMilestoneStage) {
  const suffix = isParallel ? ` (parallel ${parallelLane + 1})` : "";
  return { label: `${formatStageName(name)}${suffix}`, durationText: formatDuration(durationMs) };
}

function writeStage({ name, ...span }: Stage): TraceDetail {
  return { name, ...writeSpan(span) };
}

function writeSpan({ startMs, endMs }: Span): Omit<TraceDetail, "name"> {
  return {
    startedAt: new Date(startMs).toISOString(),
    completedAt: new Date(endMs).toISOString(),
    durationMs: Math.max(0, endMs - startMs),
  };
}

function finite(value: number | null | undefined): number | null {
  return Number.isFinite(value) ? Number(value) : null;
}
