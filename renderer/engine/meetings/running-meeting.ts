import type {
  MeetingDraftStatus,
  MeetingUtterance,
} from "../../../src/shared/history/history-records.ts";
import type { createEchoWatch } from "./echo-watch.ts";
import type { MeetingDiagnostics } from "./meeting-diagnostics.ts";
import type { MeetingPcmFrame, MeetingPcmRecorder } from "./meeting-pcm-recorder.ts";
import type { MeetingTerms } from "./meeting-session-controller.ts";

/** Where a meeting's sound becomes its transcript. */
export interface MeetingRoute {
  /** Null where the meeting may last as long as it likes. */
  allowedSeconds: number | null;
  /** Until words can come; null where they can. It rejects when they never will. */
  loading: Promise<void> | null;
  sendFrame(frame: MeetingPcmFrame): void;
  /** Settles once the whole transcript is there; rejects with what went wrong. */
  stop(): Promise<void>;
  cancel(): Promise<void>;
}

/** One meeting, from its first device to its last word. What comes late finds its own here. */
export interface RunningMeeting extends MeetingTerms {
  /** Whose words it holds. Somebody else may have signed in by its end. */
  userId: string;
  /** Steady, whatever the computer's clock says meanwhile. */
  now(): number;
  /** When its sound began. */
  startedAtMs: number;
  micStream: MediaStream | null;
  systemStream: MediaStream | null;
  /** Aborted when its devices are closed; none may be opened any more. */
  devicesClosed: AbortController;
  recorder: MeetingPcmRecorder | null;
  route: MeetingRoute | null;
  /** What was said until there was a route. */
  earlyFrames: MeetingPcmFrame[];
  diagnostics: MeetingDiagnostics;
  /** Asked with each frame. */
  hearsEcho: ReturnType<typeof createEchoWatch>;
  draftStatus: MeetingDraftStatus;
  isWritingDraft: boolean;
  guessTimer: ReturnType<typeof setTimeout> | undefined;
  /** What the stored draft holds of the transcript. */
  draftedUtterances: readonly MeetingUtterance[];
  /** The transcript has changed since the draft that is being written. */
  isDraftBehind: boolean;
  /** All that one microphone heard, on a development machine; else null. */
  debugMicChunks: Uint8Array<ArrayBuffer>[] | null;
  stopClock: () => void;
}

let runningMeeting: RunningMeeting | null = null;

export const getRunningMeeting = (): RunningMeeting | null => runningMeeting;

export function setRunningMeeting(meeting: RunningMeeting | null): void {
  runningMeeting = meeting;
}
