import {
  buildSnapshotFromTrace,
  type LiveTraceRun,
  type TracePanelSnapshot,
} from "../../../src/shared/history/trace-timeline.ts";
import { createNotice } from "../../../src/shared/notice.ts";

const notice = createNotice<TracePanelSnapshot>("Trace panel");
let currentSnapshot = buildSnapshotFromTrace(null);

export function setLiveTrace(trace: LiveTraceRun | null): void {
  // Until the text is out, drawing it up would only hold the text up.
  if (trace?.status === "running") return;
  currentSnapshot = buildSnapshotFromTrace(trace);
  notice.emit(currentSnapshot);
}

export const getTracePanelSnapshot = (): TracePanelSnapshot => currentSnapshot;

export const subscribeTracePanelState = notice.subscribe;
