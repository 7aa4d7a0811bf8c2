import type { HistoryEntryPayload, HistoryStatus } from "../history/history-entry-payload.ts";
import type { HistoryEntryDetail } from "../history/history-records.ts";
import type { SelectedTextCapture } from "../native/selected-text-capture.ts";
import type { VoiceStartPlan } from "../voice-capability/voice-start.ts";
import type { TriggerInput, VoiceSessionTask } from "./voice-types.ts";

export type OnboardingPracticeFeature = "dictation" | "copilot";

export interface HistoryRetryRequest {
  item: HistoryEntryDetail;
  /** Whoever asks for it was told that the cloud will hear what was heard on this computer only. */
  mayLeaveComputer?: boolean;
}

/** The outcome of running a stored request again; its payload replaces the stored entry. */
export interface HistoryRetryResult {
  status: HistoryStatus;
  historyPayload: HistoryEntryPayload;
  copilotOutputType: "paste" | "display";
  copilotPanelSeed: {
    windowInfo: Record<string, unknown> | null;
    screenshotDataUrl: string | null;
    selectedTextCapture: SelectedTextCapture;
  };
  /** As they came, for the details. */
  errorMessage: string;
  warningMessage: string;
  /** What its user reads of either. */
  explanation: string;
}

/** What views can ask of the engine page. Answers cross a channel: nothing is null there. */
export interface EngineCommands {
  toggleRecording(mode?: VoiceSessionTask | null, trigger?: TriggerInput | null): null;
  setOverlayImproveWritingEnabled(enabled: boolean, trigger?: TriggerInput | null): boolean;
  processHistoryRetry(request: HistoryRetryRequest): HistoryRetryResult;
  setDictationStatus(text: string, statusState: string): null;
  setDictationError(message: string): null;
  setLastTranscription(text: string, requestId?: string | null): null;
  copyLastTranscription(): null;
  /** The answer to this question opens in the panel. Answers whether that may take the keyboard. */
  openCopilotAnswer(requestId: string): boolean;
  /** Ends whatever is being said or written, and answers when the history has it. */
  keepRecordings(): null;
  toggleMeeting(): null;
  setMeetingCaptureMode(mode: string): boolean;
  setMeetingIdentifySpeakers(enabled?: boolean): boolean;
  setMeetingSpeakerName(label: string, name: string): null;
  copyMeetingTranscript(): null;
  /** Meetings were deleted: the last one, which stays on the screen, may be among them. */
  forgetSavedMeeting(): null;
  forgetMeetingDraft(requestId: string): null;
  /** What kept the last meeting from starting has been put right. */
  forgetFailedMeeting(): null;
  /** Two nulls end the practice. */
  setOnboardingPractice(
    feature: OnboardingPracticeFeature | null,
    plan: VoiceStartPlan | null,
  ): null;
}

export type EngineCommandName = keyof EngineCommands;

export interface EngineCommandRequest {
  name: EngineCommandName;
  args: unknown[];
}

export interface EngineCommand extends EngineCommandRequest {
  id: string;
}

export type EngineCommandOutcome = { ok: true; value: unknown } | { ok: false; error: string };

export type EngineCommandResult = EngineCommandOutcome & { id: string };
