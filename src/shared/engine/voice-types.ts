import type { OverlayToast } from "../overlay/overlay-toast.ts";

/** What a spoken request is for. */
export const VOICE_SESSION_TASKS = Object.freeze([
  "transcription",
  "dictation",
  "copilot",
  "copilotChat",
] as const);
export type VoiceSessionTask = (typeof VOICE_SESSION_TASKS)[number];

/** The tasks a cloud execution session can be made for; a chat question travels as a transcription. */
export type VoiceExecutionTask = Exclude<VoiceSessionTask, "copilotChat">;

/** Why a recording stops: deliver its result, discard it, or show a copilot answer in the chat. */
export type StopIntent = "process" | "cancel" | "open_chat";

/** How the audio of the running recording travels. */
export type RecordingTransport = "local-realtime" | "batch" | "realtime" | "request";

/** What came of a request, step by step, and what there is to say of it. */
export interface RequestTexts {
  rawText: string;
  cleanedText: string;
  llmInputText: string;
  llmOutput: string;
  finalText: string;
  errorMessage: string;
  warningMessage: string;
  infoMessage: string;
}

/** What started, stopped, latched or switched a recording. */
export interface TriggerContext {
  source: string;
  event: string;
  hotkey: string;
  gesture: string;
  latched: boolean;
  triggeredAtMs: number;
}

/** A trigger as callers hand it in. */
export type TriggerInput = Partial<TriggerContext>;

/** Nothing is shown without a message. */
export interface RuntimeToastRequest extends Partial<OverlayToast> {
  /** Toasts with the same key are held back until the cool-down has passed. */
  dedupeKey?: string;
  cooldownMs?: number;
}

export type PowerEventType = "suspend" | "resume" | "unlock-screen";

export interface PowerEventPayload {
  type: PowerEventType;
  triggeredAtMs: number;
  /** The pages were checked and brought back before this was sent. */
  wakeRecoveryCompleted?: boolean;
}
