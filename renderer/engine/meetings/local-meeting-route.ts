import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { LocalSpeechEvent } from "../../../src/shared/models/local-speech.ts";
import { LOCAL_MEETING_MODEL_ID } from "../../../src/shared/settings/local-model-ids.ts";
import { keepDraftUpToDate } from "./meeting-drafts.ts";
import { identifiesSpeakers, updateMeetingView } from "./meeting-view.ts";
import type { MeetingRoute, RunningMeeting } from "./running-meeting.ts";
import { normalizeMeetingUtterances, reportTranscriptionIssue } from "./transcript-events.ts";

/** The mixed sound of both sides goes to the recogniser on this computer. */
export async function startLocalMeetingRealtime(meeting: RunningMeeting): Promise<MeetingRoute> {
  const sessionId = crypto.randomUUID();
  let sequence = 0;

  function follow(event: LocalSpeechEvent): void {
    if (!("sessionId" in event) || event.sessionId !== sessionId) return;
    if (event.type === "error") {
      const message = `Local meeting transcription failed: ${event.error || "Unknown error"}`;
      reportTranscriptionIssue(message, "meeting:local_realtime_error");
    } else if (event.type === "meeting-snapshot") {
      const finalizedUtterances = normalizeMeetingUtterances(event.utterances, event.isFinal);
      updateMeetingView({ finalizedUtterances, errorMessage: "" });
      void keepDraftUpToDate(meeting);
    }
  }

  const stopFollowing = bridge().onLocalRealtimeAsrEvent(follow);

  async function cancel(): Promise<void> {
    stopFollowing();
    await bridge().cancelLocalRealtimeAsr({ sessionId });
  }

  try {
    const answer = await bridge().startLocalRealtimeAsr({
      sessionId,
      sessionType: "meeting",
      model: LOCAL_MEETING_MODEL_ID,
      identifySpeakers: identifiesSpeakers(),
    });
    if (!answer.success) {
      throw new Error(answer.error || "Could not start local meeting transcription.");
    }
  } catch (error) {
    await cancel().catch(() => {});
    throw error;
  }

  return {
    allowedSeconds: null,
    sendFrame({ mixed: audio }) {
      sequence += 1;
      bridge()
        .sendLocalRealtimeAsrAudio({ sessionId, sequence, audio })
        .catch(() => {});
    },
    async stop() {
      try {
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
