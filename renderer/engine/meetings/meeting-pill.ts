import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { IndicatorState } from "../../../src/shared/overlay/overlay-session.ts";
import { recordingLifecycle } from "../state/runtime-state.ts";

/** A dictation during the meeting has the pill to itself; the clock's next tick takes it back. */
function show(indicator: IndicatorState): void {
  if (!recordingLifecycle.isBusy) bridge().setIndicatorState(indicator);
}

export const meetingPill = {
  showStarting: () => {
    const text = "Starting meeting...";
    show({
      phase: "starting",
      mode: "meeting",
      text,
      overlay: { statusText: text, latched: true },
    });
  },
  showTime: (meetingTimerText: string) =>
    show({ phase: "recording", mode: "meeting", text: "Meeting", overlay: { meetingTimerText } }),
  showFinalizing: () => {
    const text = "Finalizing meeting...";
    show({ phase: "processing", mode: "meeting", text, overlay: { statusText: text } });
  },
  hide: () => show({ phase: "idle", mode: "none", text: "" }),
};
