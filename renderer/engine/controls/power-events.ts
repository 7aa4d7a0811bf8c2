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
import { type Interruption, interruptRecordings } from "./interruption.ts";
import { startWakePrewarm } from "./runtime-actions.ts";

/** A suspend was seen, and no wake work has run since. */
let sawSuspend = false;

/** What the last sleep cut short, where it is kept. */
let interrupted: Interruption | null = null;

/** Whoever closed the lid before their words were written would look for them in vain. */
function tellOfInterruptedRecording(): void {
  const kept = interrupted;
  interrupted = null;
  // Without its sound there may be nothing left of it.
  if (!kept || state.config?.app.privacy.persistAudio === false) return;
  const message = kept.wasSpeaking
    ? "The computer went to sleep while you spoke. What you said until then is kept."
    : "The computer went to sleep before your words were written. They are in the history.";
  showRuntimeToast({
    title: "Recording interrupted",
    message,
    variant: "warning",
    durationMs: 10_000,
    isUnwritten: true,
    action: getRetryAction(kept),
  });
}

function handleSuspend(): void {
  sawSuspend = true;
  void abortMeetingAfterSuspend();
  const kept = interruptRecordings("The computer went to sleep before this was written.");
  // There may be another sleep before anybody is awake to be told.
  if (kept.requestId) interrupted = kept;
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
