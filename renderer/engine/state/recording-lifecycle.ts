import type { StopIntent } from "../../../src/shared/engine/voice-types.ts";

export const RECORDING_PHASES = Object.freeze([
  "idle",
  "preparing",
  "recording",
  "finalizing",
] as const);
export type RecordingPhase = (typeof RECORDING_PHASES)[number];

interface RecordingLifecycleSnapshot {
  phase: RecordingPhase;
  stopIntent: StopIntent;
  isRecording: boolean;
  isProcessing: boolean;
}

type RecordingLifecycleListener = (snapshot: RecordingLifecycleSnapshot) => void;

const LEGAL_MOVES: Record<RecordingPhase, readonly RecordingPhase[]> = {
  idle: ["preparing"],
  // A recorder may stop before it was marked recording; its stop path still finalizes it.
  preparing: ["recording", "finalizing", "idle"],
  recording: ["finalizing", "idle"],
  finalizing: ["idle"],
};

function isLegalRecordingTransition(from: RecordingPhase, to: RecordingPhase): boolean {
  return LEGAL_MOVES[from].includes(to);
}

function normalizeStopIntent(value: unknown): StopIntent {
  return value === "cancel" || value === "open_chat" ? value : "process";
}

/** What the lifecycle ends or gives up on behalf of the recording that it holds. */
interface HeldRecording {
  readonly controller: AbortController;
  stopIntent: StopIntent;
}

/** The one authority on where the recording is that somebody speaks into. */
export function createRecordingLifecycle() {
  let phase: RecordingPhase = "idle";
  let held: HeldRecording | null = null;
  let lastStopIntent: StopIntent = "process";
  let abortController: AbortController | null = null;
  const listeners = new Set<RecordingLifecycleListener>();

  const snapshot = (): RecordingLifecycleSnapshot => ({
    phase,
    stopIntent: held?.stopIntent ?? lastStopIntent,
    isRecording: phase === "recording",
    isProcessing: phase === "finalizing",
  });

  const moveTo = (next: RecordingPhase): void => {
    if (next === phase) return;
    if (!isLegalRecordingTransition(phase, next)) {
      throw new Error(`Recording cannot move from ${phase} to ${next}.`);
    }
    phase = next;
    const current = snapshot();
    for (const listener of [...listeners]) listener(current);
  };

  return {
    get phase() {
      return phase;
    },
    get stopIntent() {
      return held?.stopIntent ?? lastStopIntent;
    },
    get abortController() {
      return abortController;
    },
    get isRecording() {
      return phase === "recording";
    },
    get isProcessing() {
      return phase === "finalizing";
    },
    get isBusy() {
      return phase !== "idle";
    },
    snapshot,
    /** Takes a new start. Only possible in idle. */
    begin(recording: HeldRecording): void {
      if (phase !== "idle") throw new Error(`Recording cannot move from ${phase} to preparing.`);
      moveTo("preparing");
      held = recording;
      abortController = recording.controller;
    },
    markRecording: () => moveTo("recording"),
    markFinalizing: () => moveTo("finalizing"),
    setStopIntent(intent: unknown): void {
      lastStopIntent = normalizeStopIntent(intent);
      if (held) held.stopIntent = lastStopIntent;
    },
    abort(): void {
      abortController?.abort();
    },
    isCurrentController: (controller: AbortController) => controller === abortController,
    /** From here on an abort reaches nothing. */
    detachAbortController(): void {
      abortController = null;
    },
    release(): void {
      lastStopIntent = held?.stopIntent ?? lastStopIntent;
      held = null;
      abortController = null;
      moveTo("idle");
    },
    subscribe(listener: RecordingLifecycleListener): () => void {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
  };
}
