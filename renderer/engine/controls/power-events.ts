import type { PowerEventPayload } from "../../../src/shared/engine/voice-types.ts";
import { shouldRunWakeRecoveryWork } from "../../../src/shared/engine/wake-recovery.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import {
  abortMeetingAfterSuspend,
  showInterruptedMeeting,
} from "../meetings/meeting-interruption.ts";
import { getRetryAction, showRuntimeToast } from "../pill/toasts.ts";
import { setStatus } from "../state/dictation-panel.ts";
import { state } from "../state/runtime-state.ts";
import { interruptRecording } from "./interruption.ts";
import { startWakePrewarm } from "./runtime-actions.ts";

/** A suspend was seen, and no wake work has run since. */
let sawSuspend = false;

/** The recording that the last sleep cut short, where it can still be written. */
let interruptedRequestId = "";

/** Whoever closed the lid while they spoke would look for their words in vain. */
function tellOfInterruptedRecording(): void {
  const action = getRetryAction(interruptedRequestId);
  interruptedRequestId = "";
  if (!action) return;
  showRuntimeToast({
    title: "Recording interrupted",
    message: "The computer went to sleep while you spoke. What you said until then is kept.",
    variant: "warning",
    durationMs: 10_000,
    action,
  });
}

function handleSuspend(): void {
  sawSuspend = true;
  void abortMeetingAfterSuspend();
  const wasSpeaking = state.isRecording;
  const keptRequestId = interruptRecording("The computer went to sleep while you spoke.");
  if (wasSpeaking && keptRequestId) interruptedRequestId = keptRequestId;
  setStatus("Idle", "idle");
  bridge()
    .resetSystemAudioDucking()
    .catch(() => {});
}

export function handleEnginePowerEvent({
  type,
  wakeRecoveryCompleted,
}: Partial<PowerEventPayload>): void {
  if (type === "suspend") {
    handleSuspend();
    return;
  }
  if (!shouldRunWakeRecoveryWork(type, sawSuspend, wakeRecoveryCompleted)) return;
  sawSuspend = false;
  startWakePrewarm();
  tellOfInterruptedRecording();
  void showInterruptedMeeting();
}
