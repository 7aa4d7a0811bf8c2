import type { PowerEventPayload } from "../../../src/shared/engine/voice-types.ts";
import { shouldRunWakeRecoveryWork } from "../../../src/shared/engine/wake-recovery.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import {
  abortMeetingAfterSuspend,
  showInterruptedMeeting,
} from "../meetings/meeting-interruption.ts";
import { showRuntimeToast } from "../pill/toasts.ts";
import { setStatus } from "../state/dictation-panel.ts";
import { type Interruption, interruptRecordings } from "./interruption.ts";
import { startWakePrewarm } from "./runtime-actions.ts";

/** A suspend was seen, and no wake work has run since. */
let sawSuspend = false;

/** What the last sleep cut short, where it is kept. */
let interrupted: Interruption | null = null;

/** Whoever closed the lid before their words were written would look for them in vain. */
function tellOfInterruptedRecording(): void {
  const interruption = interrupted;
  interrupted = null;
  if (!interruption) return;
  const message = interruption.wasSpeaking
    ? "The computer went to sleep while you spoke. What you said until then is kept."
    : "The computer went to sleep before your words were written. They are in the history.";
  showRuntimeToast({
    title: "Recording interrupted",
    message,
    variant: "warning",
    durationMs: 10_000,
    comesBackUntilRead: true,
    action: interruption.retry,
  });
}

function handleSuspend(): void {
  sawSuspend = true;
  void abortMeetingAfterSuspend();
  const reason = "The computer went to sleep before this was written.";
  const interruption = interruptRecordings(reason);
  // There may be another sleep before anybody is awake to be told.
  if (interruption.isAnyKept) interrupted = interruption;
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
