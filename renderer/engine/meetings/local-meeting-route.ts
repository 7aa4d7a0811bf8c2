import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import type { MeetingUtterance } from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { applyTranscriptChange } from "../../../src/shared/meetings/transcript-change.ts";
import type { LocalSpeechEvent } from "../../../src/shared/models/local-speech.ts";
import { LOCAL_MEETING_MODEL_ID } from "../../../src/shared/settings/local-model-ids.ts";
import { MEETING_PCM_FRAME_SAMPLES, MEETING_PCM_SAMPLE_RATE } from "./meeting-audio-worklet.ts";
import { keepDraftUpToDate } from "./meeting-drafts.ts";
import { identifiesSpeakers, setMeetingIssue, updateMeetingView } from "./meeting-view.ts";
import type { MeetingRoute, RunningMeeting } from "./running-meeting.ts";
import { normalizeMeetingUtterances, reportTranscriptionIssue } from "./transcript-events.ts";

const FRAME_SECONDS = MEETING_PCM_FRAME_SAMPLES / MEETING_PCM_SAMPLE_RATE;
/** Half a minute. The recogniser gives up when a whole one waits for it. */
const MAX_KEPT_FRAMES = 300;
const REOPEN_INTERVAL_MS = 2000;

interface Session {
  id: string;
  isOpen: boolean;
  /** Of the last frame that it got. */
  sequence: number;
  /** Where in the meeting its sound begins. */
  startsAt: number;
  /** What earlier ones have written down. */
  before: MeetingUtterance[];
  /** As it came, with times of its own. */
  heard: MeetingUtterance[];
}

const moveInTime = <Timed extends { start: number; end: number }>(timed: Timed, by: number) => ({
  ...timed,
  start: timed.start + by,
  end: timed.end + by,
});

/**
 * The mixed sound of both sides goes to the recogniser on this computer. One that ends in the middle,
 * or can't keep up, is followed by another, which first gets what was not written down yet.
 */
export async function startLocalMeetingRealtime(meeting: RunningMeeting): Promise<MeetingRoute> {
  let transcript: MeetingUtterance[] = [];
  let keptFrames: Uint8Array<ArrayBuffer>[] = [];
  let droppedFrameCount = 0;
  let session: Session;
  let opening: Promise<void>;
  let isOver = false;

  function dropFrames(count: number): void {
    if (count <= 0) return;
    keptFrames = keptFrames.slice(count);
    droppedFrameCount += count;
  }

  function follow(event: LocalSpeechEvent): void {
    if (!("sessionId" in event) || event.sessionId !== session.id) return;
    if (event.type === "error") report(event.error);
    if (event.type !== "meeting-snapshot") return;
    const { keptCount = 0, utterances = [] } = event;
    session.heard = applyTranscriptChange(session.heard, { keptCount, utterances });
    const { before, startsAt } = session;
    const heard = normalizeMeetingUtterances(session.heard, event.isFinal).map((utterance) => ({
      ...moveInTime(utterance, startsAt),
      words: utterance.words.map((word) => moveInTime(word, startsAt)),
    }));
    transcript = [...before, ...heard];
    const writtenUntil = heard.findLast(({ isFinal }) => isFinal)?.end ?? 0;
    dropFrames(Math.floor(writtenUntil / FRAME_SECONDS) - droppedFrameCount);
    updateMeetingView({ finalizedUtterances: transcript });
    setMeetingIssue("transcription", "");
    void keepDraftUpToDate(meeting);
  }

  function report(error: string): void {
    const message = `Local meeting transcription failed: ${error || "Unknown error"}`;
    reportTranscriptionIssue(message, "meeting:local_realtime_error");
  }

  async function open(): Promise<void> {
    const next: Session = {
      id: crypto.randomUUID(),
      isOpen: false,
      sequence: 0,
      startsAt: droppedFrameCount * FRAME_SECONDS,
      before: transcript.filter(({ isFinal }) => isFinal),
      heard: [],
    };
    session = next;
    const answer = await bridge().startLocalRealtimeAsr({
      sessionId: next.id,
      sessionType: "meeting",
      model: LOCAL_MEETING_MODEL_ID,
      identifySpeakers: identifiesSpeakers(),
    });
    if (!answer.success) {
      throw new Error(answer.error || "Could not start local meeting transcription.");
    }
    next.isOpen = true;
    for (const frame of keptFrames) void send(next, frame);
  }

  async function openAgain(): Promise<void> {
    while (!isOver) {
      try {
        return await open();
      } catch {
        await new Promise((resolve) => setTimeout(resolve, REOPEN_INTERVAL_MS));
      }
    }
  }

  async function send(to: Session, audio: Uint8Array<ArrayBuffer>): Promise<void> {
    to.sequence += 1;
    const { id: sessionId, sequence } = to;
    const answer = await bridge()
      .sendLocalRealtimeAsrAudio({ sessionId, sequence, audio })
      .catch((error) => ({ success: false as const, error: errorMessage(error) }));
    // The refusals of all that was on its way are one failure.
    if (answer.success || !to.isOpen || isOver) return;
    to.isOpen = false;
    report(answer.error);
    opening = openAgain();
  }

  const stopFollowing = bridge().onLocalRealtimeAsrEvent(follow);

  async function cancel(): Promise<void> {
    isOver = true;
    stopFollowing();
    await opening.catch(() => {});
    await bridge().cancelLocalRealtimeAsr({ sessionId: session.id });
  }

  opening = open();
  try {
    await opening;
  } catch (error) {
    await cancel().catch(() => {});
    throw error;
  }

  return {
    allowedSeconds: null,
    sendFrame({ mixed }) {
      keptFrames.push(mixed);
      dropFrames(keptFrames.length - MAX_KEPT_FRAMES);
      if (session.isOpen) void send(session, mixed);
    },
    async stop() {
      isOver = true;
      try {
        await opening;
        const { id: sessionId, sequence } = session;
        const answer = await bridge().stopLocalRealtimeAsr({ sessionId, sequence: sequence + 1 });
        if (answer.success) return;
        throw new Error(answer.error || "Could not finalize local meeting transcription.");
      } finally {
        stopFollowing();
      }
    },
    cancel,
  };
}
