import { releaseMeetingDevices, stopMeetingCapture } from "./meeting-devices.ts";
import {
  checkpointMeetingDraft,
  loadRecoverableMeetingDraft,
  settleDrafts,
} from "./meeting-drafts.ts";
import { meetingPill } from "./meeting-pill.ts";
import { clearMeetingView, isMeetingActive, meetingSession } from "./meeting-view.ts";
import { getRunningMeeting, type RunningMeeting, setRunningMeeting } from "./running-meeting.ts";

let interruption: Promise<void> = Promise.resolve();

async function interrupt(meeting: RunningMeeting): Promise<void> {
  meetingSession.finalizing();
  meeting.stopClock();
  await checkpointMeetingDraft(meeting, "recoverable");
  await stopMeetingCapture(meeting);
  await meeting.route?.cancel().catch(() => {});
  await settleDrafts(meeting);
  meetingSession.recoverable("Meeting interrupted by suspend.");
  setRunningMeeting(null);
  clearMeetingView();
  meetingPill.hide();
}

/** The computer goes to sleep: the draft keeps the transcript. Answers whether a meeting ran. */
export async function abortMeetingAfterSuspend(): Promise<boolean> {
  const meeting = getRunningMeeting();
  if (meeting && meetingSession.getSnapshot().phase === "starting") {
    // Its start gives up by itself. Nobody expects a meeting when the lid is opened again.
    releaseMeetingDevices(meeting);
    return true;
  }
  if (!meeting || !isMeetingActive()) return false;
  interruption = interrupt(meeting);
  await interruption;
  return true;
}

/** For a wake-up and the engine's start: what a sleep, a crash or an empty battery left unsaved. */
export async function showInterruptedMeeting(): Promise<void> {
  // The sleep may have come in the middle of it.
  await interruption;
  await loadRecoverableMeetingDraft();
}
