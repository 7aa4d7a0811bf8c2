import { errorMessage } from "../errors/error-message.ts";
import type { VoiceSessionTask } from "../voice/voice-types.ts";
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

type Listener = (snapshot: TracePanelSnapshot) => void;

const listeners = new Set<Listener>();
let currentSnapshot = buildSnapshotFromTrace(null);

export function setLiveTrace(trace: LiveTraceRun | null): void {
  const snapshot = buildSnapshotFromTrace(trace);
  currentSnapshot = snapshot;
  for (const listener of [...listeners]) {
    try {
      listener(snapshot);
    } catch (error) {
      const reason = errorMessage(error);
      console.error("Trace panel listener failed:", reason);
    }
  }
}

export const getTracePanelSnapshot = (): TracePanelSnapshot => currentSnapshot;

export function subscribeTracePanelState(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
