import type { IndicatorState } from "../../shared/overlay/overlay-session.ts";
import type { SpokenRecording } from "./gestures.ts";

function readRecording({ phase, mode, overlay }: IndicatorState): SpokenRecording | null {
  if (phase !== "recording" || mode === "meeting" || overlay?.isOver) return null;
  return {
    mode: mode === "copilot" ? "copilot" : "dictation",
    isLatched: overlay?.latched === true,
  };
}

/**
 * Whether a recording goes on hands-free is its own affair, and its engine's. The gestures follow what
 * the engine shows, but for what it showed before it had dealt with the newest of them.
 */
export function followRecording(onTold: (recording: SpokenRecording | null) => void) {
  let lastSent = 0;
  let lastHandled = 0;
  let spoken: SpokenRecording | null = null;

  function tell(recording: SpokenRecording | null): void {
    spoken = recording;
    onTold(recording);
  }

  return {
    /** Also while the engine still begins to record. */
    isSpeaking: () => spoken !== null || lastHandled < lastSent,
    noteSent(triggerNumber: number): void {
      lastSent = triggerNumber;
    },
    handleIndicatorState(state: IndicatorState): void {
      lastHandled = state.overlay?.handledTrigger ?? lastHandled;
      // What only begins to record may still be refused.
      if (lastHandled >= lastSent && state.phase !== "starting") tell(readRecording(state));
    },
    /** Nothing that was sent will be dealt with any more, or it has all been said now. */
    overrule(recording: SpokenRecording | null): void {
      lastSent = 0;
      tell(recording);
    },
  };
}
