import type { MeetingExecutionMode } from "../../../src/shared/history/history-records.ts";
import type { MeetingCaptureMode } from "../../../src/shared/settings/app-config.ts";

export const MEETING_PHASES = [
  "idle",
  "starting",
  "recording",
  "finalizing",
  "recoverable",
  "saved",
  "failed",
] as const;
export type MeetingPhase = (typeof MEETING_PHASES)[number];

/** What is fixed when a meeting begins. Settings that change meanwhile are for the next one. */
export interface MeetingTerms {
  requestId: string;
  executionMode: MeetingExecutionMode;
  captureMode: MeetingCaptureMode;
}

interface MeetingSessionSnapshot extends Partial<MeetingTerms> {
  phase: MeetingPhase;
  /** Empty when idle. */
  requestId: string;
  /** Grows with every move, checkpoint and reset. */
  revision: number;
  /** Checkpoints queued since the last reset. */
  checkpointSequence: number;
  /** Of the last failure or recovery. */
  error: string;
  startedAt?: string;
}

const LEGAL_MOVES: Record<MeetingPhase, readonly MeetingPhase[]> = {
  idle: ["starting"],
  starting: ["recording", "failed", "idle"],
  recording: ["finalizing", "failed", "idle"],
  finalizing: ["saved", "recoverable", "failed"],
  recoverable: ["finalizing", "idle", "failed"],
  saved: ["idle"],
  failed: ["idle", "starting", "recoverable"],
};

export function isLegalMeetingTransition(from: MeetingPhase, to: MeetingPhase): boolean {
  return LEGAL_MOVES[from].includes(to);
}

/** The one authority on where the meeting is in its life, and the order in which its drafts are written. */
export function createMeetingSessionController() {
  let snapshot: MeetingSessionSnapshot = {
    phase: "idle",
    requestId: "",
    revision: 0,
    checkpointSequence: 0,
    error: "",
  };
  let lastCheckpoint: Promise<unknown> = Promise.resolve();

  function moveTo(
    phase: MeetingPhase,
    patch: Partial<MeetingSessionSnapshot> = {},
  ): MeetingSessionSnapshot {
    if (!isLegalMeetingTransition(snapshot.phase, phase)) {
      throw new Error(`Illegal Meeting transition ${snapshot.phase} -> ${phase}.`);
    }
    snapshot = { ...snapshot, ...patch, phase, revision: snapshot.revision + 1 };
    return { ...snapshot };
  }

  return {
    getSnapshot: (): MeetingSessionSnapshot => ({ ...snapshot }),
    begin: (terms: MeetingTerms) =>
      moveTo("starting", { ...terms, error: "", startedAt: new Date().toISOString() }),
    recording: () => moveTo("recording"),
    finalizing: () => moveTo("finalizing"),
    saved: () => moveTo("saved", { error: "" }),
    recoverable: (error = "") => moveTo("recoverable", { error }),
    failed: (error = "") => moveTo("failed", { error }),
    /** Possible from every phase. */
    reset(): MeetingSessionSnapshot {
      const revision = snapshot.revision + 1;
      snapshot = { phase: "idle", requestId: "", revision, checkpointSequence: 0, error: "" };
      return { ...snapshot };
    },

    /** Writes after all earlier checkpoints, whatever became of them. */
    queueCheckpoint<Payload extends object, Answer>(
      write: (
        draft: Payload & { requestId: string; checkpointSequence: number },
      ) => Promise<Answer>,
      payload: Payload,
    ): Promise<Answer> {
      const { requestId } = snapshot;
      const checkpointSequence = snapshot.checkpointSequence + 1;
      snapshot = { ...snapshot, checkpointSequence, revision: snapshot.revision + 1 };
      const step = lastCheckpoint.then(() => write({ ...payload, requestId, checkpointSequence }));
      lastCheckpoint = step.catch(() => {});
      return step;
    },
    waitForCheckpoints: async (): Promise<void> => void (await lastCheckpoint),
  };
}
