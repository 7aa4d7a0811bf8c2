import type { PowerEventPayload } from "../../../src/shared/engine/voice-types.ts";
import { shouldRunWakeRecoveryWork } from "../../../src/shared/engine/wake-recovery.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { teardownQuickRecordingMicrophone } from "../audio/microphone.ts";
import {
  abortMeetingAfterSuspend,
  showInterruptedMeeting,
} from "../meetings/meeting-interruption.ts";
import { setStatus } from "../state/dictation-panel.ts";
import { state } from "../state/runtime-state.ts";
import { cancelQuickRecording, startWakePrewarm } from "./runtime-actions.ts";

/** A suspend was seen, and no wake work has run since. */
let sawSuspend = false;

function handleSuspend(): void {
  sawSuspend = true;
  void abortMeetingAfterSuspend();
  state.recording.isInterrupted = state.pendingStopIntent !== "cancel";
  cancelQuickRecording();
  teardownQuickRecordingMicrophone();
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
  void showInterruptedMeeting();
}
