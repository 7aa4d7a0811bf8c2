/*
 * Gathers the engine's separate states into one snapshot and sends later changes over the bridge
 * as patches. Each subscription publishes only its own part of the state, and the publisher merges
 * the parts that arrive together. The full snapshot and the patches build the recording part with
 * the same function, so both follow the same defaults.
 */
import type {
  EngineRecordingState,
  EngineState,
  EngineStatePatch,
} from "../../src/shared/engine/engine-state.ts";
import {
  getRuntimeField,
  type RuntimeField,
  subscribeRuntimeState,
} from "../../src/shared/engine/runtime-adapter.ts";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { getMeetingStatus, subscribeMeetingUiState } from "./meetings/meeting-view.ts";
import { publishTranscriptChanges } from "./meetings/transcript-publication.ts";
import { getTracePanelSnapshot, subscribeTracePanelState } from "./session/live-trace.ts";
import {
  getVoiceSessionLifecycleSnapshot,
  subscribeVoiceSessionLifecycle,
} from "./session/session-store.ts";
import { getDictationUiSnapshot, subscribeDictationUiState } from "./state/dictation-panel.ts";
import { getUnfinishedRecordings, onRecordingEnd } from "./state/runtime-state.ts";

/**
 * The runtime fields that getEngineRecordingState reads. A field added there must be listed here
 * too, or its changes will not be published.
 */
const RECORDING_FIELDS: readonly RuntimeField[] = [
  "isRecording",
  "isProcessing",
  "currentMode",
  "overlayImproveWritingEnabled",
];

function getEngineRecordingState(): EngineRecordingState {
  return {
    isRecording: Boolean(getRuntimeField("isRecording")),
    // Also while the next sentence is spoken already.
    isProcessing: getRuntimeField("isProcessing") || getUnfinishedRecordings().length > 0,
    currentMode: getRuntimeField("currentMode") || "transcription",
    overlayImproveWritingEnabled: Boolean(getRuntimeField("overlayImproveWritingEnabled")),
  };
}

export function getEngineStateSnapshot(): EngineState {
  return {
    dictation: getDictationUiSnapshot(),
    trace: getTracePanelSnapshot(),
    voiceSession: getVoiceSessionLifecycleSnapshot(),
    meeting: getMeetingStatus(),
    recording: getEngineRecordingState(),
  };
}

/** Whatever changes in one run of work leaves as one message, before any other event is handled. */
export function createEngineStatePublisher(): (patch: EngineStatePatch) => void {
  let pending: EngineStatePatch | null = null;
  const flush = () => {
    const patch = pending;
    // Cleared before sending, so a patch that arrives during the send starts a new batch with its
    // own microtask.
    pending = null;
    if (patch) bridge().publishEngineState(patch);
  };
  return (patch) => {
    // Only the first patch of a batch schedules a flush. Later ones merge by top-level key and the
    // last wins: recording A, then trace, then recording B leave as one message with trace and
    // recording B.
    if (!pending) queueMicrotask(flush);
    pending = { ...pending, ...patch };
  };
}

export function publishStateChanges(publish: (patch: EngineStatePatch) => void): void {
  subscribeDictationUiState((dictation) => publish({ dictation }));
  subscribeTracePanelState((trace) => publish({ trace }));
  subscribeVoiceSessionLifecycle((voiceSession) => publish({ voiceSession }));
  subscribeMeetingUiState((meeting) => publish({ meeting }));
  publishTranscriptChanges();
  // isProcessing also depends on the list of unfinished recordings, which is not a runtime field,
  // so the end of a recording needs its own trigger.
  onRecordingEnd(() => publish({ recording: getEngineRecordingState() }));
  subscribeRuntimeState(({ key }) => {
    if (RECORDING_FIELDS.includes(key)) publish({ recording: getEngineRecordingState() });
  });
}
