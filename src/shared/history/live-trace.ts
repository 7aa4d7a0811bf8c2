import type { VoiceSessionTask } from "../engine/voice-types.ts";
import { createNotice } from "../notice.ts";
import type { TraceDetail } from "./trace-detail.ts";
import { buildSnapshotFromTrace, type TracePanelSnapshot } from "./trace-timeline.ts";

export type TraceStatus = "running" | "success" | "warning" | "error" | "cancelled";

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

const notice = createNotice<TracePanelSnapshot>("Trace panel");
let currentSnapshot = buildSnapshotFromTrace(null);

export function setLiveTrace(trace: LiveTraceRun | null): void {
  currentSnapshot = buildSnapshotFromTrace(trace);
  notice.emit(currentSnapshot);
}

export const getTracePanelSnapshot = (): TracePanelSnapshot => currentSnapshot;

export const subscribeTracePanelState = notice.subscribe;
