import type { PowerEventPayload } from "../../../src/shared/engine/voice-types.ts";
import { shouldRunWakeRecoveryWork } from "../../../src/shared/engine/wake-recovery.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import {
  abortMeetingAfterSuspend,
  showInterruptedMeeting,
} from "../meetings/meeting-interruption.ts";
import { getRetryAction, showRuntimeToast } from "../pill/toasts.ts";
import { setStatus } from "../state/dictation-panel.ts";
import { getRecordingTask } from "../state/voice-recording.ts";
import { findUnwritten, type Interruption, interruptRecordings } from "./interruption.ts";
import { startWakePrewarm } from "./runtime-actions.ts";

/** A suspend was seen, and no wake work has run since. */
let sawSuspend = false;

/** What the last sleep cut short, where it is kept. */
let interrupted: Interruption | null = null;

/** Whoever closed the lid before their words were written would look for them in vain. */
async function tellOfInterruptedRecording(): Promise<void> {
  const interruption = interrupted;
  interrupted = null;
  const unwritten = interruption && (await findUnwritten(interruption));
  if (!unwritten) return;
  const message = interruption.wasSpeaking
    ? "The computer went to sleep while you spoke. What you said until then is kept."
    : "The computer went to sleep before your words were written. They are in the history.";
  showRuntimeToast({
    title: "Recording interrupted",
    message,
    variant: "warning",
    durationMs: 10_000,
    comesBackUntilRead: true,
    action: getRetryAction({ ...unwritten, task: getRecordingTask(unwritten) }),
  });
}

function handleSuspend(): void {
  sawSuspend = true;
  void abortMeetingAfterSuspend();
  const reason = "The computer went to sleep before this was written.";
  const interruption = interruptRecordings(reason);
  // There may be another sleep before anybody is awake to be told.
  if (interruption.kept.length > 0) interrupted = interruption;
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
  void tellOfInterruptedRecording();
  void showInterruptedMeeting();
}
