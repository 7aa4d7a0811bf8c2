import { awaitWithTimeout } from "../../../src/shared/await-with-timeout.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import type { MeetingUtterance } from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { applyTranscriptChange } from "../../../src/shared/meetings/transcript-change.ts";
import type { LocalSpeechEvent } from "../../../src/shared/models/local-speech.ts";
import { LOCAL_MEETING_MODEL_ID } from "../../../src/shared/settings/local-model-ids.ts";
import { MEETING_PCM_FRAME_SAMPLES, MEETING_PCM_SAMPLE_RATE } from "./meeting-audio-worklet.ts";
import { keepDraftUpToDate } from "./meeting-drafts.ts";
import { addTranscriptGap } from "./meeting-gaps.ts";
import { identifiesSpeakers, setMeetingIssue, updateMeetingView } from "./meeting-view.ts";
import type { MeetingRoute, RunningMeeting } from "./running-meeting.ts";
import { normalizeMeetingUtterances, reportTranscriptionIssue } from "./transcript-events.ts";

const FRAME_SECONDS = MEETING_PCM_FRAME_SAMPLES / MEETING_PCM_SAMPLE_RATE;
/** Five minutes: a model may take two of them to load, and is loaded once more when that fails. */
const MAX_KEPT_FRAMES = 3000;
/** Its last words may still change, and are heard again by the next recogniser when this one ends. */
const MAX_HEARD_FRAMES = 300;
/** The recogniser gives up when a minute waits for it. */
const MAX_FRAMES_ON_THEIR_WAY = 100;
/** Whoever ends a meeting waits for what is behind. */
const MAX_FRAMES_BEHIND = 600;
const FRAMES_AFTER_SKIP = 300;
/** A slow recogniser takes a frame now and then. */
const MAX_SILENCE_MS = 30_000;

/** A refusal comes at once. A model takes seconds, and nobody waits for it with what they say. */
const REFUSAL_WAIT_MS = 500;
const REOPEN_INTERVAL_MS = 2000;
const MAX_REST_MS = 120_000;
const REST_CHECK_MS = 100;

interface Session {
  id: string;
  isOpen: boolean;
  /** Frames that were sent to it, and that it has taken. */
  sequence: number;
  takenCount: number;
  tookLastAtMs: number;
  /** From which of its frames on it hears which of the meeting's. */
  pieces: { from: number; frame: number }[];
  /** What earlier ones have written down. */
  before: MeetingUtterance[];
  /** As it came, with times of its own. */
  heard: MeetingUtterance[];
}

const pieceAt = ({ pieces }: Session, count: number) =>
  pieces.findLast(({ from }) => from <= count) ?? { from: 0, frame: 0 };

function moveToMeeting<Timed extends { start: number; end: number }>(
  session: Session,
  timed: Timed,
): Timed {
  const { from, frame } = pieceAt(session, timed.start / FRAME_SECONDS);
  const by = (frame - from) * FRAME_SECONDS;
  return { ...timed, start: timed.start + by, end: timed.end + by };
}

/**
 * The mixed sound of both sides goes to the recogniser on this computer, as fast as it takes it. One
 * that ends in the middle is followed by another, which first gets what was not written down yet.
 */
export async function startLocalMeetingRealtime(meeting: RunningMeeting): Promise<MeetingRoute> {
  let transcript: MeetingUtterance[] = [];
  /** Frames are counted from the meeting's start. */
  const keptFrames: Uint8Array<ArrayBuffer>[] = [];
  let firstKept = 0;
  let nextToSend = 0;
  /** Everything before was heard by some recogniser. */
  let heardUntil = 0;
  let session: Session;
  let opening: Promise<void>;
  let framesThatMayWait = MAX_FRAMES_BEHIND;
  let isOver = false;
  let hasToldOfSlowness = false;

  const countFrames = () => firstKept + keptFrames.length;

  function forgetUntil(frame: number): void {
    if (frame <= firstKept) return;
    keptFrames.splice(0, frame - firstKept);
    firstKept = frame;
  }

  function addGapUntil(frame: number): void {
    if (frame <= heardUntil) return;
    addTranscriptGap(meeting, heardUntil * FRAME_SECONDS, frame * FRAME_SECONDS);
    heardUntil = frame;
  }

  /** The recogniser is too slow, and would never come back to what is being said. */
  function skipTo(frame: number): void {
    addTranscriptGap(meeting, nextToSend * FRAME_SECONDS, frame * FRAME_SECONDS);
    session.pieces.push({ from: session.sequence, frame });
    nextToSend = frame;
    forgetUntil(frame);
    if (!hasToldOfSlowness) report("The local model cannot keep up with this recording.");
    hasToldOfSlowness = true;
  }

  function followProgress(takenCount: number): void {
    session.takenCount = takenCount;
    session.tookLastAtMs = performance.now();
    const { from, frame } = pieceAt(session, takenCount - 1);
    heardUntil = Math.max(heardUntil, frame + takenCount - from);
    forgetUntil(heardUntil - MAX_HEARD_FRAMES);
    sendWaiting();
  }

  function follow(event: LocalSpeechEvent): void {
    if (!("sessionId" in event) || event.sessionId !== session.id) return;
    if (event.type === "error") report(event.error);
    if (event.type === "audio-processed") followProgress(event.sequence);
    if (event.type !== "meeting-snapshot") return;
    const { keptCount = 0, utterances = [] } = event;
    session.heard = applyTranscriptChange(session.heard, { keptCount, utterances });
    const heard = normalizeMeetingUtterances(session.heard, event.isFinal).map((utterance) => ({
      ...moveToMeeting(session, utterance),
      words: utterance.words.map((word) => moveToMeeting(session, word)),
    }));
    transcript = [...session.before, ...heard];
    const writtenUntil = heard.findLast(({ isFinal }) => isFinal)?.end ?? 0;
    forgetUntil(Math.min(Math.floor(writtenUntil / FRAME_SECONDS), heardUntil));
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
      takenCount: 0,
      tookLastAtMs: 0,
      pieces: [],
      before: [],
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
    addGapUntil(firstKept);
    // The beginning of a long sentence can't be heard again, so all of it stays as it was understood.
    const keptFrom = firstKept * FRAME_SECONDS;
    const cut = transcript.filter(
      ({ isFinal, start, end }) => !isFinal && start < keptFrom && end > keptFrom,
    );
    forgetUntil(Math.floor(Math.max(0, ...cut.map(({ end }) => end)) / FRAME_SECONDS));
    next.pieces.push({ from: 0, frame: firstKept });
    next.before = transcript
      .filter(({ isFinal, start }) => isFinal || start < firstKept * FRAME_SECONDS)
      .map((utterance) => ({ ...utterance, isFinal: true }));
    nextToSend = firstKept;
    framesThatMayWait = Math.max(MAX_FRAMES_BEHIND, keptFrames.length);
    next.tookLastAtMs = performance.now();
    next.isOpen = true;
    sendWaiting();
  }

  async function openAgain(): Promise<void> {
    while (true) {
      try {
        return await open();
      } catch {
        if (isOver) return;
        await new Promise((resolve) => setTimeout(resolve, REOPEN_INTERVAL_MS));
      }
    }
  }

  function sendWaiting(): void {
    while (session.isOpen && session.sequence - session.takenCount < MAX_FRAMES_ON_THEIR_WAY) {
      const frame = keptFrames[nextToSend - firstKept];
      if (!frame) return;
      nextToSend += 1;
      void send(session, frame);
    }
  }

  async function send(to: Session, audio: Uint8Array<ArrayBuffer>): Promise<void> {
    to.sequence += 1;
    const { id: sessionId, sequence } = to;
    const answer = await bridge()
      .sendLocalRealtimeAsrAudio({ sessionId, sequence, audio })
      .catch((error) => ({ success: false as const, error: errorMessage(error) }));
    if (!answer.success) replace(to, answer.error);
  }

  /** The refusals of all that was on its way are one failure. */
  function replace(failed: Session, error: string): void {
    if (!failed.isOpen) return;
    failed.isOpen = false;
    report(error);
    opening = openAgain();
  }

  function catchUp(): void {
    const isBehind = countFrames() - nextToSend > framesThatMayWait;
    if (!session.isOpen || !isBehind) return;
    const isStuck = performance.now() - session.tookLastAtMs > MAX_SILENCE_MS;
    if (isStuck) replace(session, "The recogniser no longer answers.");
    else skipTo(countFrames() - FRAMES_AFTER_SKIP);
  }

  const stopFollowing = bridge().onLocalRealtimeAsrEvent(follow);

  async function cancel(): Promise<void> {
    isOver = true;
    stopFollowing();
    await opening.catch(() => {});
    session.isOpen = false;
    await bridge().cancelLocalRealtimeAsr({ sessionId: session.id });
  }

  /** Also what was said while no recogniser was there. */
  async function sendRest(): Promise<void> {
    const giveUpAtMs = performance.now() + MAX_REST_MS;
    await opening;
    while (session.isOpen && nextToSend < countFrames() && performance.now() < giveUpAtMs) {
      await new Promise((resolve) => setTimeout(resolve, REST_CHECK_MS));
      await opening;
    }
  }

  let failure: unknown = null;
  let isLoading = true;
  opening = open().catch((error) => {
    if (isOver) throw error;
    // A helper that died while it loaded the model starts anew.
    return open();
  });
  const loading = opening.then(
    () => {
      isLoading = false;
    },
    (error) => {
      failure = error;
      throw error;
    },
  );
  await awaitWithTimeout(loading, REFUSAL_WAIT_MS, undefined);
  if (failure) {
    await cancel().catch(() => {});
    throw failure;
  }

  return {
    allowedSeconds: null,
    loading: isLoading ? loading : null,
    sendFrame({ mixed }) {
      keptFrames.push(mixed);
      forgetUntil(countFrames() - MAX_KEPT_FRAMES);
      catchUp();
      sendWaiting();
    },
    async stop() {
      isOver = true;
      try {
        await sendRest();
        const { id: sessionId, sequence } = session;
        session.isOpen = false;
        const answer = await bridge().stopLocalRealtimeAsr({ sessionId, sequence: sequence + 1 });
        if (!answer.success) {
          throw new Error(answer.error || "Could not finalize local meeting transcription.");
        }
        heardUntil = Math.max(heardUntil, nextToSend);
      } finally {
        stopFollowing();
        addGapUntil(countFrames());
      }
    },
    cancel,
  };
}
