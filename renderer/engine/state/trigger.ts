import type { TriggerContext } from "../../../src/shared/engine/voice-types.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";
import { isFiniteNumber, isRecord } from "../../../src/shared/value-kinds.ts";
import { state } from "./runtime-state.ts";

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
