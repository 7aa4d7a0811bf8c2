import type {
  MeetingDraft,
  MeetingDraftStatus,
} from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { findTranscriptChange } from "../../../src/shared/meetings/transcript-change.ts";
import { readStoredGaps } from "../../../src/shared/meetings/transcript-gaps.ts";
import { clearMeetingView, getMeetingView, meetingSession } from "./meeting-view.ts";
import type { RunningMeeting } from "./running-meeting.ts";
import { forgetUnsavedMeeting, isUnsavedMeeting } from "./unsaved-meetings.ts";

/** Guesses come several times a second, and nearly all of them are soon replaced. */
const GUESSES_INTERVAL_MS = 2000;

/**
 * Keeps what there is of the meeting, for the case that nothing more comes. It never rejects: what
 * one checkpoint loses comes with the next.
 */
export async function checkpointMeetingDraft(
  meeting: RunningMeeting,
  status: MeetingDraftStatus = meeting.draftStatus,
): Promise<void> {
  meeting.draftStatus = status;
  const { executionMode, captureMode, startedAtMs, diagnostics } = meeting;
  const { finalizedUtterances, provisionalUtterances, speakerNames } = getMeetingView();
  // Their words are timed anew when they are final.
  const guesses = provisionalUtterances.map((utterance) => ({ ...utterance, words: [] }));
  const utterances = [...finalizedUtterances, ...guesses];
  // What is left of a meeting without a word is of no use to anybody.
  if (utterances.length === 0) return;
  const now = meeting.now();
  const draft = {
    executionMode,
    captureMode,
    startedAt: new Date(startedAtMs).toISOString(),
    updatedAt: new Date(now).toISOString(),
    durationMs: Math.max(0, now - startedAtMs),
    ...findTranscriptChange(meeting.draftedUtterances, utterances),
    speakerNames,
    diagnostics,
    status,
  };
  try {
    const answer = await meetingSession.queueCheckpoint(bridge().extendMeetingDraft, draft);
    // The store may have lost what it was given before.
    meeting.draftedUtterances = answer.success ? utterances : [];
  } catch {
    // The page can do nothing about it.
  }
}

/** For every change of the transcript: one at a time is written, and then one more with what came. */
export async function keepDraftUpToDate(meeting: RunningMeeting): Promise<void> {
  meeting.isDraftBehind = true;
  if (meeting.isWritingDraft) return;
  meeting.isWritingDraft = true;
  while (meeting.isDraftBehind) {
    meeting.isDraftBehind = false;
    await checkpointMeetingDraft(meeting);
  }
  meeting.isWritingDraft = false;
}

/** So that a crash takes no word that has been read. */
export function keepGuessesInDraft(meeting: RunningMeeting): void {
  meeting.guessTimer ??= setTimeout(() => {
    meeting.guessTimer = undefined;
    void keepDraftUpToDate(meeting);
  }, GUESSES_INTERVAL_MS);
}

/** A draft that is written after its meeting was saved would stay for ever. */
export async function settleDrafts(meeting: RunningMeeting): Promise<void> {
  clearTimeout(meeting.guessTimer);
  meeting.isDraftBehind = false;
  await meetingSession.waitForCheckpoints();
}

/** Nothing runs, and no transcript would be taken off the screen. */
function canShowDraft(): boolean {
  const { phase } = meetingSession.getSnapshot();
  const isResting = phase === "idle" || phase === "recoverable";
  return isResting && getMeetingView().finalizedUtterances.length === 0;
}

async function readLatestDraft(): Promise<MeetingDraft | null> {
  try {
    return (await bridge().getLatestMeetingDraft()).draft;
  } catch {
    return null;
  }
}

/** For whoever has deleted what was left of a meeting: it mustn't be saved later, nor be read on. */
export function forgetMeetingDraft(requestId: string): void {
  forgetUnsavedMeeting(requestId);
  const shown = meetingSession.getSnapshot();
  if (shown.phase !== "recoverable" || shown.requestId !== requestId) return;
  meetingSession.reset();
  clearMeetingView();
}

/** Shows what is left of a meeting that was cut short. */
export async function loadRecoverableMeetingDraft(): Promise<MeetingDraft | null> {
  if (!canShowDraft()) return null;
  const draft = await readLatestDraft();
  if (!draft || draft.utterances.length === 0 || !canShowDraft()) return null;
  // The rest of it is still to be saved.
  if (isUnsavedMeeting(draft.requestId)) return null;
  const { requestId, executionMode, captureMode, utterances, speakerNames, durationMs } = draft;
  meetingSession.reset();
  meetingSession.begin({ requestId, executionMode, captureMode });
  meetingSession.recording();
  meetingSession.finalizing();
  meetingSession.recoverable(draft.errorMessage || "Meeting draft recovered.");
  clearMeetingView({
    statusText: "Recoverable",
    elapsedSeconds: durationMs / 1000,
    finalizedUtterances: utterances.map((utterance) => ({ ...utterance, isFinal: true })),
    gaps: readStoredGaps(draft.diagnostics, draft.startedAt, draft.updatedAt),
    speakerNames,
    copyVisible: true,
  });
  return draft;
}
