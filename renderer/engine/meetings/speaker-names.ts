import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { formatTranscriptAsText } from "../../../src/shared/meetings/transcript-text.ts";
import {
  getMeetingView,
  meetingSession,
  readMeetingTranscript,
  setMeetingBadge,
  setMeetingError,
  subscribeMeetingUiState,
  updateMeetingView,
} from "./meeting-view.ts";

/** So that a name is saved once, and not with each of its letters. */
const SETTLE_MS = 600;

/** Guesses fill the gaps; a name that somebody typed stays. */
export async function inferAndApplySpeakerNames(): Promise<void> {
  const { finalizedUtterances } = getMeetingView();
  const transcriptText = formatTranscriptAsText(finalizedUtterances, {});
  if (!transcriptText) return;
  setMeetingBadge("Identifying speakers...", "processing");
  try {
    const answer = await bridge().inferSpeakerNames({ transcriptText });
    const { finalizedUtterances: shown, speakerNames } = getMeetingView();
    // A late answer is still good for the saved meeting, but not for the next one.
    if (!answer.success || shown !== finalizedUtterances) return;
    const guesses = Object.entries(answer.speakerNames)
      .map(([label, name]) => [label, typeof name === "string" ? name.trim() : ""])
      .filter(([, name]) => name !== "");
    updateMeetingView({ speakerNames: { ...Object.fromEntries(guesses), ...speakerNames } });
  } catch (error) {
    console.warn("Speaker name inference failed:", errorMessage(error));
  }
}

async function save(requestId: string): Promise<void> {
  const { speakerNames, finalText } = readMeetingTranscript();
  try {
    const answer = await bridge().finalizeMeetingDraft({ requestId, speakerNames, finalText });
    if (!answer.success) throw new Error(answer.error);
  } catch (error) {
    setMeetingError(`Saving the meeting's names failed: ${errorMessage(error)}`);
  }
}

/**
 * People name the speakers when they read what was said. For as long as the meeting is on the screen,
 * its names reach the saved one too.
 */
export function saveLaterSpeakerNames(requestId: string): void {
  const { finalizedUtterances, ...first } = getMeetingView();
  if (finalizedUtterances.length === 0) return;
  let known = first.speakerNames;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const saveNow = () => {
    timer = undefined;
    void save(requestId);
  };
  const stopFollowing = subscribeMeetingUiState(() => {
    const { speakerNames, finalizedUtterances: shown } = getMeetingView();
    if (shown !== finalizedUtterances) {
      stopFollowing();
      clearTimeout(timer);
      return;
    }
    if (speakerNames !== known) {
      known = speakerNames;
      clearTimeout(timer);
      timer = setTimeout(saveNow, SETTLE_MS);
    }
    // The next meeting will take this one off the screen, if it begins.
    if (timer && meetingSession.getSnapshot().phase !== "idle") {
      clearTimeout(timer);
      saveNow();
    }
  });
}
