import type {
  VoiceExecutionTask,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import { state } from "./runtime-state.ts";

export function isCopilotTask(task: unknown): task is "copilot" | "copilotChat" {
  return task === "copilot" || task === "copilotChat";
}

/** The task of the running recording, else that of the next one. */
export function getActiveTask(): VoiceSessionTask {
  return state.recording.activeRecordingMode || state.currentMode || "transcription";
}

/** What the user reads between the stop and the result. */
export function getQuickProcessingText(task: VoiceSessionTask): string {
  return isCopilotTask(task) ? "Responding..." : "Transcribing...";
}

/** A question for the chat travels as a transcription. */
export function getExecutionTaskForVoiceTask(task: VoiceSessionTask): VoiceExecutionTask {
  return task === "copilotChat" ? "transcription" : task;
}
