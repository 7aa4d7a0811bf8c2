import type { MeetingUtterance } from "../history/history-records.ts";
import type { TracePanelSnapshot } from "../history/trace-timeline.ts";
import type { VoiceSessionLifecycleSnapshot } from "./session-model.ts";
import type { VoiceSessionTask } from "./voice-types.ts";

/** The dictation panel of the main window, ready to show. */
export interface DictationUiSnapshot {
  statusText: string;
  /** "idle", "processing", or "recording-" and the task. */
  statusState: string;
  errorMessage: string;
  /** "-" before the first output, "(empty)" after an empty one. */
  lastText: string;
  /** Known once the history entry of the last output is saved. */
  lastRequestId: string | null;
  micDataState: string;
  micDisabled: boolean;
  micAriaBusy: "true" | "false";
  micAriaLabel: string;
  micTitle: string;
  copyDisabled: boolean;
  copyButtonCopied: boolean;
  copyTitle: string;
}

/** What the meeting panel shows besides the transcript, which travels apart, as its changes. */
export interface MeetingStatus {
  statusText: string;
  statusState: string;
  timerText: string;
  errorMessage: string;
  isMeetingStarting: boolean;
  isMeetingActive: boolean;
  isMeetingProcessing: boolean;
  toggleLabel: string;
  toggleDisabled: boolean;
  toggleIsRecording: boolean;
  captureMode: "both" | "microphone";
  captureModeDisabled: boolean;
  identifySpeakers: boolean;
  identifySpeakersDisabled: boolean;
  copyVisible: boolean;
  copyButtonLabel: string;
  transcriptEmptyText: string;
  speakerNames: Record<string, string>;
}

/** The meeting panel of the main window, ready to show. */
export interface MeetingUiSnapshot extends MeetingStatus {
  utterances: MeetingUtterance[];
  finalizedUtterances: MeetingUtterance[];
  provisionalUtterances: MeetingUtterance[];
  paragraphs: MeetingUtterance[];
  speakerLabels: string[];
}

export interface EngineRecordingState {
  isRecording: boolean;
  isProcessing: boolean;
  /** The task of the running or the next recording. */
  currentMode: VoiceSessionTask;
  overlayImproveWritingEnabled: boolean;
}

export interface EngineState {
  dictation: DictationUiSnapshot;
  trace: TracePanelSnapshot;
  voiceSession: VoiceSessionLifecycleSnapshot;
  meeting: MeetingStatus;
  recording: EngineRecordingState;
}

/** Some slices, each whole. Only the controller makes the reset marker, after the engine page is gone. */
export type EngineStatePatch = Partial<EngineState> & { reset?: true };
