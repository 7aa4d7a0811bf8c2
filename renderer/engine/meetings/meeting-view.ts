import type { MeetingStatus } from "../../../src/shared/engine/engine-state.ts";
import { subscribeRuntimeState } from "../../../src/shared/engine/runtime-adapter.ts";
import type {
  MeetingUtterance,
  SpeakerNames,
} from "../../../src/shared/history/history-records.ts";
import type { TranscriptGap } from "../../../src/shared/meetings/transcript-gaps.ts";
import {
  formatMeetingTime,
  formatTranscriptAsText,
} from "../../../src/shared/meetings/transcript-text.ts";
import { createNotice } from "../../../src/shared/notice.ts";
import { state } from "../state/runtime-state.ts";
import { createMeetingSessionController, type MeetingPhase } from "./meeting-session-controller.ts";

/**
 * What can be wrong, the first of them shown: something that the user did, a copy, a device, the transcript's
 * end, a lost connection. Each is taken away by its own end, and by nothing else.
 */
const ISSUES = ["action", "copy", "mic", "system", "transcription", "connection"] as const;
type MeetingIssue = (typeof ISSUES)[number];

/** What the panel shows of the running meeting, or of the last one, which stays on screen. */
interface MeetingView {
  statusText: string;
  statusState: "idle" | "processing" | "recording";
  issues: Partial<Record<MeetingIssue, string>>;
  /** Ticks of the meeting's clock. */
  elapsedSeconds: number;
  finalizedUtterances: MeetingUtterance[];
  /** The cloud's guesses at what is being said now. */
  provisionalUtterances: MeetingUtterance[];
  gaps: TranscriptGap[];
  speakerNames: SpeakerNames;
  copyVisible: boolean;
  copyButtonLabel: string;
  transcriptEmptyText: string;
}

const EMPTY_VIEW: MeetingView = {
  statusText: "Ready",
  statusState: "idle",
  issues: {},
  elapsedSeconds: 0,
  finalizedUtterances: [],
  provisionalUtterances: [],
  gaps: [],
  speakerNames: {},
  copyVisible: false,
  copyButtonLabel: "Copy Transcript",
  transcriptEmptyText: "Start a meeting to begin transcribing.",
};

export const meetingSession = createMeetingSessionController();

let view = EMPTY_VIEW;
const notice = createNotice<MeetingStatus>("Meeting UI");

export const subscribeMeetingUiState = notice.subscribe;
export const getMeetingView = (): Readonly<MeetingView> => view;

const emitMeetingUiState = () => notice.emit(getMeetingStatus());

export function updateMeetingView(change: Partial<MeetingView>): void {
  view = { ...view, ...change };
  emitMeetingUiState();
}

export function clearMeetingView(change: Partial<MeetingView> = {}): void {
  updateMeetingView({ ...EMPTY_VIEW, ...change });
}

export function setMeetingBadge(text: string, statusState: MeetingView["statusState"]): void {
  updateMeetingView({ statusText: text, statusState });
}

export function setMeetingIssue(issue: MeetingIssue, message: string): void {
  if ((view.issues[issue] ?? "") === message) return;
  updateMeetingView({ issues: { ...view.issues, [issue]: message } });
}

export const setMeetingError = (message: string) => setMeetingIssue("action", message);

/** Nobody will correct them any more. */
export function keepGuesses(): void {
  const { finalizedUtterances, provisionalUtterances } = view;
  if (provisionalUtterances.length === 0) return;
  const kept = provisionalUtterances.map((utterance) => ({ ...utterance, isFinal: true }));
  updateMeetingView({
    finalizedUtterances: [...finalizedUtterances, ...kept],
    provisionalUtterances: [],
  });
}

export const isMeetingActive = () => meetingSession.getSnapshot().phase === "recording";

/** A meeting is on its way, running or being saved. */
export const isMeetingBusy = () =>
  ["starting", "recording", "finalizing"].includes(meetingSession.getSnapshot().phase);

export const identifiesSpeakers = () => state.config?.meeting.identifySpeakers !== false;

/** As it is shown, for the history and for a copy. */
export function readMeetingTranscript() {
  const { finalizedUtterances: utterances, speakerNames, gaps } = view;
  const identifySpeakers = identifiesSpeakers();
  return {
    utterances,
    finalText: formatTranscriptAsText(utterances, speakerNames, { identifySpeakers, gaps }),
    speakerNames,
    identifySpeakers,
    speakerCount: new Set(utterances.map(({ speaker }) => speaker).filter(Boolean)).size,
  };
}

function getToggleLabel(phase: MeetingPhase): string {
  if (phase === "starting") return "Starting...";
  if (phase === "finalizing") return "Processing...";
  return phase === "recording" ? "Stop Meeting" : "Start Meeting";
}

export function getMeetingStatus(): MeetingStatus {
  const { elapsedSeconds, finalizedUtterances, provisionalUtterances, gaps, issues, ...shown } =
    view;
  const { phase } = meetingSession.getSnapshot();
  const isMeetingStarting = phase === "starting";
  const isMeetingProcessing = phase === "finalizing";
  const isBusy = isMeetingBusy();
  return {
    ...shown,
    copyVisible: shown.copyVisible && finalizedUtterances.length > 0,
    timerText: formatMeetingTime(elapsedSeconds),
    errorMessage: ISSUES.map((issue) => issues[issue]).find(Boolean) ?? "",
    isMeetingStarting,
    isMeetingActive: isMeetingActive(),
    isMeetingProcessing,
    toggleLabel: getToggleLabel(phase),
    toggleDisabled: isMeetingStarting || isMeetingProcessing,
    toggleIsRecording: isMeetingActive(),
    captureMode: state.config?.meeting.captureMode ?? "both",
    captureModeDisabled: isBusy,
    identifySpeakers: identifiesSpeakers(),
    identifySpeakersDisabled: isBusy,
  };
}

/** Accepted at any time, also after the meeting was saved. */
export function setMeetingSpeakerName(label: string, name: string): void {
  const key = label.trim();
  if (!key) return;
  const { [key]: _, ...others } = view.speakerNames;
  const given = name.trim();
  updateMeetingView({ speakerNames: given ? { ...others, [key]: given } : others });
}

export function forgetFailedMeeting(): void {
  // One that couldn't be saved has an error, too, but is still there.
  const isForgotten = meetingSession.getSnapshot().phase === "idle" && view.statusText === "Error";
  if (isForgotten) updateMeetingView({ statusText: "Ready", issues: {} });
}

// The panel shows two of the settings, which may also change elsewhere.
subscribeRuntimeState(({ key }) => {
  if (key === "config") emitMeetingUiState();
});
