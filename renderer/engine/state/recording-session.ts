import type { TriggerContext, VoiceSessionTask } from "../../../src/shared/engine/voice-types.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { isFiniteNumber, isRecord } from "../../../src/shared/value-kinds.ts";
import {
  isReadyVoiceStartPlan,
  type VoiceStartPlan,
} from "../../../src/shared/voice-capability/voice-start.ts";
import { getTranscriptionRoutingMode } from "./routing.ts";
import { state } from "./runtime-state.ts";

const NO_CLOUD_REASON =
  "Copilot requires Cloud access. Switch Transcription to Cloud in Settings to use it.";
const LOCAL_MODE_REASON =
  "Copilot is unavailable in Local mode. Switch Transcription to Cloud in Settings to use it.";

export interface CopilotAvailability {
  available: boolean;
  /** Empty when available. */
  reason: string;
}

export function normalizeTriggerContext(value: unknown): TriggerContext | null {
  if (!isRecord(value)) return null;
  return {
    source: trimmed(value.source) || "unknown",
    event: trimmed(value.event),
    hotkey: trimmed(value.hotkey),
    gesture: trimmed(value.gesture),
    latched: value.latched === true,
    triggeredAtMs: isFiniteNumber(value.triggeredAtMs) ? value.triggeredAtMs : Date.now(),
  };
}

export function isLatchTriggerContext(trigger: TriggerContext | null): boolean {
  return (
    trigger?.latched === true &&
    (trigger.gesture === "latch-dictation" || trigger.gesture === "latch-copilot")
  );
}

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

export function getCopilotAvailability(
  startPlan: VoiceStartPlan | null = null,
): CopilotAvailability {
  if (!state.authState.entitlements.cloudAccess) {
    return { available: false, reason: NO_CLOUD_REASON };
  }
  if (isReadyVoiceStartPlan(startPlan) && startPlan.route === "cloud") {
    return { available: true, reason: "" };
  }
  if (getTranscriptionRoutingMode() === "local") {
    return { available: false, reason: LOCAL_MODE_REASON };
  }
  return { available: true, reason: "" };
}

export function logLatchDiagnostic(stage: string, details: Record<string, unknown>): void {
  console.info(
    "[hotkey/latch]",
    JSON.stringify({
      stage,
      ...details,
      isRecording: state.isRecording,
      isProcessing: state.isProcessing,
      currentMode: state.currentMode || "",
      activeRecordingMode: state.recording.activeRecordingMode || "",
      activeRecordingTransport: state.recording.activeRecordingTransport || "",
      overlayRecordingLatched: state.recording.overlayRecordingLatched,
    }),
  );
}
