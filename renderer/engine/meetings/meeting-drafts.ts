import type {
  MeetingDraft,
  MeetingDraftStatus,
} from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { findTranscriptChange } from "../../../src/shared/meetings/transcript-change.ts";
import { clearMeetingView, getMeetingView, meetingSession } from "./meeting-view.ts";
import type { RunningMeeting } from "./running-meeting.ts";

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
  const { finalizedUtterances, speakerNames } = getMeetingView();
  const now = Date.now();
  const draft = {
    executionMode,
    captureMode,
    startedAt: new Date(startedAtMs).toISOString(),
    updatedAt: new Date(now).toISOString(),
    durationMs: Math.max(0, now - startedAtMs),
    ...findTranscriptChange(meeting.draftedUtterances, finalizedUtterances),
    speakerNames,
    diagnostics,
    status,
  };
  try {
    const answer = await meetingSession.queueCheckpoint(bridge().extendMeetingDraft, draft);
    if (answer.success) meeting.draftedUtterances = finalizedUtterances;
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

/** A draft that is written after its meeting was saved would stay for ever. */
export async function settleDrafts(meeting: RunningMeeting): Promise<void> {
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

/** Shows what is left of a meeting that was cut short, so that it can be read and copied. */
export async function loadRecoverableMeetingDraft(): Promise<MeetingDraft | null> {
  if (!canShowDraft()) return null;
  const draft = await readLatestDraft();
  if (!draft || draft.utterances.length === 0 || !canShowDraft()) return null;
  const { requestId, executionMode, captureMode, utterances, speakerNames, durationMs } = draft;
  if (draft.status === "recording" || draft.status === "finalizing") {
    // As one of a meeting that may still run it would outlive the time that history is kept.
    bridge()
      .saveMeetingDraft({ ...draft, status: "recoverable" })
      .catch(() => {});
  }
  meetingSession.reset();
  meetingSession.begin({ requestId, executionMode, captureMode });
  meetingSession.recording();
  meetingSession.finalizing();
  meetingSession.recoverable(draft.errorMessage || "Meeting draft recovered.");
  clearMeetingView({
    statusText: "Recoverable",
    elapsedSeconds: durationMs / 1000,
    finalizedUtterances: utterances,
    speakerNames,
    copyVisible: true,
  });
  return draft;
}
