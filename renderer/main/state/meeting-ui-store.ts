import { create } from "zustand";
import type { MeetingStatus, MeetingUiSnapshot } from "../../../src/shared/engine/engine-state.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import {
  applyTranscriptChange,
  type MeetingTranscriptChange,
} from "../../../src/shared/meetings/transcript-change.ts";
import type { TranscriptGap } from "../../../src/shared/meetings/transcript-gaps.ts";
import {
  groupMeetingTranscriptParagraphs,
  type TranscriptParagraph,
} from "../../../src/shared/meetings/transcript-text.ts";
import { subscribeEngineState } from "./engine-client.ts";

export interface MeetingPanelSnapshot extends MeetingUiSnapshot {
  gaps: TranscriptGap[];
  /** With what is missing in its place. */
  paragraphs: TranscriptParagraph[];
}

/** What shows until the engine speaks, and again after it is gone. */
export const IDLE_STATUS: MeetingStatus = {
  statusText: "Ready",
  statusState: "idle",
  timerText: "00:00",
  errorMessage: "",
  isMeetingStarting: false,
  isMeetingActive: false,
  isMeetingProcessing: false,
  toggleLabel: "Start Meeting",
  toggleDisabled: false,
  toggleIsRecording: false,
  captureMode: "both",
  captureModeDisabled: false,
  identifySpeakers: true,
  identifySpeakersDisabled: false,
  copyVisible: false,
  copyButtonLabel: "Copy Transcript",
  transcriptEmptyText: "Start a meeting to begin transcribing.",
  speakerNames: {},
};

/** What the panel shows of a transcript; its paragraphs are the panel's own to make. */
export function readTranscript(
  {
    utterances: finalizedUtterances,
    provisionalUtterances,
    gaps = [],
  }: Omit<MeetingTranscriptChange, "keptCount">,
  identifySpeakers: boolean,
): Omit<MeetingPanelSnapshot, keyof MeetingStatus> {
  const utterances = [...finalizedUtterances, ...provisionalUtterances];
  const labels = utterances.map(({ speaker }) => speaker).filter(Boolean);
  return {
    utterances,
    finalizedUtterances,
    provisionalUtterances,
    gaps,
    paragraphs: groupMeetingTranscriptParagraphs(utterances, { identifySpeakers, gaps }),
    speakerLabels: identifySpeakers ? [...new Set(labels)] : [],
  };
}

const IDLE_MEETING: MeetingPanelSnapshot = {
  ...IDLE_STATUS,
  ...readTranscript({ utterances: [], provisionalUtterances: [] }, true),
};

export const useMeetingUiStore = create<{ snapshot: MeetingPanelSnapshot }>(() => ({
  snapshot: IDLE_MEETING,
}));

function showStatus(status: MeetingStatus): void {
  useMeetingUiStore.setState(({ snapshot }) => {
    const isRegrouped = status.identifySpeakers !== snapshot.identifySpeakers;
    const said = { ...snapshot, utterances: snapshot.finalizedUtterances };
    const transcript = isRegrouped && readTranscript(said, status.identifySpeakers);
    return { snapshot: { ...snapshot, ...status, ...transcript } };
  });
}

function showTranscript(change: MeetingTranscriptChange): void {
  useMeetingUiStore.setState(({ snapshot }) => {
    const utterances = applyTranscriptChange(snapshot.finalizedUtterances, change);
    const transcript = readTranscript({ ...change, utterances }, snapshot.identifySpeakers);
    return { snapshot: { ...snapshot, ...transcript } };
  });
}

/**
 * For the window's whole life, not only while the meeting is looked at: History and Settings ask
 * here whether a meeting is running before they offer to delete anything of it.
 */
export function bindMeetingUiStoreToEngineState(): () => void {
  // Listening first: every change that arrives before the answer is part of the answer.
  const stopTranscript = bridge().onMeetingTranscriptChanged(showTranscript);
  bridge()
    .getMeetingTranscript()
    .then(showTranscript)
    .catch((error: unknown) => {
      console.warn("The meeting's transcript is not available:", errorMessage(error));
    });
  const stopStatus = subscribeEngineState(({ reset, meeting }) => {
    if (reset) useMeetingUiStore.setState({ snapshot: IDLE_MEETING });
    if (meeting) showStatus(meeting);
  });
  return () => {
    stopTranscript();
    stopStatus();
  };
}
