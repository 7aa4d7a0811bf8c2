import type {
  HotkeyPhase,
  RecordingHotkeyMode,
} from "../../../src/shared/native/hotkey-trigger.ts";

/** Released sooner, the press was a slip and the recording it started is thrown away. */
const MIN_HOLD_RECORDING_DURATION_MS = 220;

type HotkeyAction = "start" | "stop" | "cancel" | "none";

export type HotkeyActionDecision = {
  action: HotkeyAction;
  /** Whether the running recording was started by a press on this channel. */
  nextStartedOnDown: boolean;
};

export function decideHotkeyAction(trigger: {
  phase: HotkeyPhase;
  effectiveMode: RecordingHotkeyMode;
  isRecording: boolean;
  startedOnDown: boolean;
  pressDurationMs: number | null;
}): HotkeyActionDecision {
  if (trigger.phase === "down") {
    return trigger.isRecording
      ? { action: "stop", nextStartedOnDown: false }
      : { action: "start", nextStartedOnDown: true };
  }
  const endsHold = trigger.effectiveMode === "hold" && trigger.isRecording && trigger.startedOnDown;
  if (!endsHold) return { action: "none", nextStartedOnDown: false };
  const wasTooShort = (trigger.pressDurationMs ?? 0) < MIN_HOLD_RECORDING_DURATION_MS;
  return { action: wasTooShort ? "cancel" : "stop", nextStartedOnDown: false };
}
