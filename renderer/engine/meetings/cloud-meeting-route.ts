import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import type { MeetingUtterance } from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { CloudMeetingRealtimeEvent } from "../../../src/shared/meetings/cloud-meeting.ts";
import { applyTranscriptChange } from "../../../src/shared/meetings/transcript-change.ts";
import {
  readTranscriptGaps,
  type TranscriptGap,
} from "../../../src/shared/meetings/transcript-gaps.ts";
import { refreshAccountAfterCloudSuccess } from "../cloud/account-refresh.ts";
import { showRuntimeFailureToast } from "../pill/toasts.ts";
import { keepDraftUpToDate, keepGuessesInDraft } from "./meeting-drafts.ts";
import { readMeetingGaps } from "./meeting-gaps.ts";
import type { MeetingPcmFrame } from "./meeting-pcm-recorder.ts";
import { setMeetingIssue, updateMeetingView } from "./meeting-view.ts";
import type { MeetingRoute, RunningMeeting } from "./running-meeting.ts";
import { reportTranscriptionIssue } from "./transcript-events.ts";

/** On a moody line, people need not hear of each failure. */
const OUTAGE_COOLDOWN_MS = 60_000;

/** For the table of failures, which has the user's words for it. */
const OUTAGES: Record<TranscriptGap["side"], string> = {
  all: "Meeting transcription issue: nobody is heard.",
  mic: "Meeting transcription issue: the user is not heard.",
  system: "Meeting transcription issue: the others are not heard.",
};

/** Shown for as long as it lasts, and told when it begins, or takes the other side, too. */
function createOutageNews(): (gaps: readonly TranscriptGap[]) => void {
  let told: TranscriptGap["side"] | null = null;
  return (gaps) => {
    const [side, other] = new Set(gaps.filter(({ end }) => end === null).map((gap) => gap.side));
    const unheard = (other ? "all" : side) ?? null;
    const message = unheard ? OUTAGES[unheard] : "";
    setMeetingIssue("connection", message);
    // Sides come back one after the other, and the last one is no news.
    const isNews = unheard !== null && unheard !== told && told !== "all";
    if (isNews || unheard === null) told = unheard;
    if (!isNews) return;
    showRuntimeFailureToast(message, {
      title: "Meeting transcription",
      dedupeKey: `meeting:cloud_outage:${unheard}`,
      cooldownMs: OUTAGE_COOLDOWN_MS,
      retryable: false,
    });
  };
}

/** Both sides go out apart, and come back as one transcript. */
export async function startCloudMeetingRealtime(meeting: RunningMeeting): Promise<MeetingRoute> {
  const { captureMode, requestId: traceId, diagnostics } = meeting;
  let executionId = "";
  let utterances: MeetingUtterance[] = [];
  let isOver = false;
  const showOutage = createOutageNews();

  function follow(event: CloudMeetingRealtimeEvent): void {
    if (event.type === "error") {
      console.warn("A cloud meeting was refused in the middle of it:", event.error);
      const message = `Cloud meeting transcription issue: ${event.error || "Unknown error"}`;
      reportTranscriptionIssue(message, "meeting:cloud_realtime_error");
      return;
    }
    if (event.executionId !== executionId) return;
    diagnostics.soniox = event.diagnostics;
    const heardBefore = utterances;
    utterances = applyTranscriptChange(heardBefore, event);
    const { transcriptGaps } = event.diagnostics;
    updateMeetingView({
      finalizedUtterances: utterances,
      provisionalUtterances: event.provisionalUtterances,
      gaps: readMeetingGaps(meeting),
    });
    showOutage(readTranscriptGaps(transcriptGaps, meeting.startedAtMs, captureMode));
    if (utterances !== heardBefore) void keepDraftUpToDate(meeting);
    else keepGuessesInDraft(meeting);
  }

  async function sendFrame({ cleanedMic: mic, system }: MeetingPcmFrame): Promise<void> {
    try {
      const answer = await bridge().sendCloudMeetingRealtimeAudio({
        mic,
        ...(system && { system }),
      });
      if (answer.success || isOver) return;
      console.warn("Cloud meeting audio frame was not accepted:", answer.error);
    } catch (error) {
      if (!isOver) console.warn("Cloud meeting audio IPC failed:", errorMessage(error));
    }
  }

  // Before the start, so that nothing of the new session is missed.
  const stopFollowing = bridge().onCloudMeetingRealtimeEvent(follow);
  const end = () => {
    isOver = true;
    stopFollowing();
  };

  try {
    const answer = await bridge().startCloudMeetingRealtime({ captureMode, traceId });
    if (!answer.success) {
      throw new Error(answer.error || "Could not start cloud meeting transcription.");
    }
    executionId = answer.executionId;
    return {
      allowedSeconds: Math.max(1, Math.floor(answer.allowedSeconds) || 0),
      loading: null,
      sendFrame: (frame) => void sendFrame(frame),
      async stop() {
        try {
          const ended = await bridge().stopCloudMeetingRealtime();
          if (!ended.success) {
            throw new Error(ended.error || "Cloud meeting transcription did not finalize cleanly.");
          }
          diagnostics.soniox = ended.diagnostics;
          updateMeetingView({
            finalizedUtterances: ended.utterances,
            provisionalUtterances: [],
            gaps: readMeetingGaps(meeting),
          });
          void refreshAccountAfterCloudSuccess();
        } finally {
          end();
        }
      },
      async cancel() {
        end();
        await bridge().cancelCloudMeetingRealtime();
      },
    };
  } catch (error) {
    end();
    throw error;
  }
}
