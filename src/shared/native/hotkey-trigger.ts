export type HotkeyEventName = "toggle-transcription" | "toggle-copilot";

export type HotkeyPhase = "down" | "up";

export type RecordingHotkeyMode = "hold" | "toggle";

export type HotkeyLatchMode = "dictation" | "copilot";

export type HotkeyGesture =
  | "hold-dictation"
  | "latch-dictation"
  | "latch-copilot"
  | "stop-latched-dictation"
  | "stop-latched-copilot";

export type HotkeyTriggerPayload = {
  source: "native-global-hotkey";
  /** The base chord; a latch chord adds "+" and its latch key, and so begins with the hold's own chord. */
  hotkey: string;
  event: HotkeyEventName;
  phase: HotkeyPhase;
  effectiveRecordingHotkeyMode: RecordingHotkeyMode;
  gesture: HotkeyGesture;
  latched: boolean;
  pressDurationMs: number | null;
  triggeredAtMs: number;
  /** Counts up. "indicator-state" names the last one that the engine has dealt with. */
  number: number;
};
