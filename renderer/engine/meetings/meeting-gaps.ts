import {
  type MeetingSource,
  type MeetingTranscriptGap,
  readTranscriptGaps,
  type TranscriptGap,
} from "../../../src/shared/meetings/transcript-gaps.ts";
import { updateMeetingView } from "./meeting-view.ts";
import type { RunningMeeting } from "./running-meeting.ts";

/** Whether a device, a connection or a slow computer is the cause: somebody was not heard. */
export function readMeetingGaps(meeting: RunningMeeting): TranscriptGap[] {
  const { captureMode, diagnostics, startedAtMs } = meeting;
  const { soniox, transcriptGaps } = diagnostics;
  const all = [...transcriptGaps, ...(soniox?.transcriptGaps ?? [])];
  return readTranscriptGaps(all, startedAtMs, captureMode);
}

export const showTranscriptGaps = (meeting: RunningMeeting) =>
  updateMeetingView({ gaps: readMeetingGaps(meeting) });

/** Answers what ends it. */
export function openTranscriptGap(meeting: RunningMeeting, source: MeetingSource): () => void {
  const gap: MeetingTranscriptGap = { source, startedAtMs: meeting.now(), endedAtMs: null };
  meeting.diagnostics.transcriptGaps.push(gap);
  return () => {
    gap.endedAtMs ??= meeting.now();
    showTranscriptGaps(meeting);
  };
}

/** Of everybody, in seconds from the meeting's start. */
export function addTranscriptGap(meeting: RunningMeeting, start: number, end: number): void {
  const { captureMode, diagnostics, startedAtMs } = meeting;
  const gap = { startedAtMs: startedAtMs + 1000 * start, endedAtMs: startedAtMs + 1000 * end };
  const sources: MeetingSource[] = captureMode === "both" ? ["mic", "system"] : ["mic"];
  diagnostics.transcriptGaps.push(...sources.map((source) => ({ source, ...gap })));
  showTranscriptGaps(meeting);
}
