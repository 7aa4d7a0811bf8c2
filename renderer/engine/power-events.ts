/*
 * Ends voice work when the computer goes to sleep and warms it up again after waking, with
 * sawSuspend carrying the one event over to the other.
 */
import { teardownQuickRecordingMicrophone } from "../../src/shared/audio/microphone.ts";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import {
  abortMeetingAfterSuspend,
  getMeetingUiSnapshot,
} from "../../src/shared/voice/absent-features.ts";
import { setStatus } from "../../src/shared/voice/dictation-panel.ts";
import { cancelQuickRecording, startWakePrewarm } from "../../src/shared/voice/runtime-actions.ts";
import type { PowerEventPayload } from "../../src/shared/voice/voice-types.ts";
import { shouldRunWakeRecoveryWork } from "../../src/shared/voice/wake-recovery.ts";

/** A suspend was seen, and no wake work has run since. */
let sawSuspend = false;

/**
 * The meeting's abort and the volume reset are only started, not awaited, and a failed reset is
 * ignored.
 */
function handleSuspend(): void {
  sawSuspend = true;
  if (getMeetingUiSnapshot().isMeetingActive) void abortMeetingAfterSuspend();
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
  // Cleared before the prewarm starts, so that a further wake event no longer counts as following
  // this suspend.
  sawSuspend = false;
  void startWakePrewarm();
}
