import type { TriggerContext, VoiceSessionTask } from "../../../src/shared/engine/voice-types.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { CopilotContextSnapshot } from "../copilot/context-snapshot.ts";
import {
  openCopilotChatPanelForHotkeyStart,
  shouldOpenCopilotChatPanelOnHotkeyStart,
} from "../copilot/copilot-start.ts";
import { playSound } from "../pill/cues.ts";
import { publishOverlayState, startOverlayAppBadgeCapture } from "../pill/overlay-publication.ts";
import { showRuntimeToast } from "../pill/toasts.ts";
import { captureCopilotContext } from "../recording/question-context.ts";
import { showRecording } from "../recording/start-steps.ts";
import { applyImproveWriting } from "../state/improve-writing.ts";
import {
  type CopilotAvailability,
  getActiveTask,
  isCopilotTask,
  isLatchTriggerContext,
  logLatchDiagnostic,
} from "../state/recording-session.ts";
import { isCurrent, LATCH_SOUND_SRC, state } from "../state/runtime-state.ts";

const COPILOT_CHORD_PREFIX_WINDOW_MS = 1000;

export function notifyCopilotUnavailable({ reason }: CopilotAvailability): void {
  showRuntimeToast({
    title: "Copilot unavailable",
    message: reason,
    variant: "warning",
    durationMs: 4000,
    destination: { kind: "settings", section: "transcription" },
    dedupeKey: `copilot:unavailable:${reason}`,
  });
}

/** After a change that the key listener did not bring about itself, or that was refused. */
export function restoreNativeLatch(reason: string): void {
  const mode = isCopilotTask(getActiveTask()) ? "copilot" : "dictation";
  const isLatched = state.isRecording && state.overlayRecordingLatched;
  bridge().setNativeHotkeyLatchState?.(isLatched ? mode : "", reason);
}

/** Pressing the copilot chord passes through the dictation chord, which has begun to dictate. */
export function isFreshDictationPrefixForCopilot(copilot: TriggerContext | null): boolean {
  if (!state.isRecording || state.overlayRecordingLatched || isCopilotTask(getActiveTask())) {
    return false;
  }
  const dictation = state.activeRecordingTriggerContext;
  if (!copilot || !dictation?.hotkey) return false;
  const elapsedMs = copilot.triggeredAtMs - dictation.triggeredAtMs;
  return (
    copilot.source === "native-global-hotkey" &&
    copilot.event === "toggle-copilot" &&
    copilot.gesture === "latch-copilot" &&
    dictation.source === "native-global-hotkey" &&
    dictation.event === "toggle-transcription" &&
    dictation.gesture === "hold-dictation" &&
    copilot.hotkey.startsWith(`${dictation.hotkey}+`) &&
    elapsedMs >= 0 &&
    elapsedMs <= COPILOT_CHORD_PREFIX_WINDOW_MS
  );
}

export function resolveCopilotSwitchMode(): "copilot" | "copilotChat" {
  return state.config?.app?.copilot?.openChatByDefaultOnHotkey === true ? "copilotChat" : "copilot";
}

export function canSwitchMutableRecordingTask(task: VoiceSessionTask): boolean {
  switch (state.activeRecordingTransport) {
    case "local-realtime":
      return !isCopilotTask(task);
    case "realtime":
      return typeof state.activeRealtimeSession?.requestTaskSwitch === "function";
    case "batch":
      return true;
    default:
      return false;
  }
}

/** Once per recording, counted also while cues are off. */
export function playLatchCueIfEnabled(): void {
  if (state.overlayLatchCuePlayed) return;
  state.overlayLatchCuePlayed = true;
  if (state.config?.app?.audioCues?.start !== false) playSound(LATCH_SOUND_SRC);
}

export function latchActiveRecording(trigger: TriggerContext | null = null): boolean {
  const isStopping = state.pendingStopRequestedAtMs !== null;
  if (!state.isRecording || isStopping || !isLatchTriggerContext(trigger)) {
    logLatchDiagnostic("runtime_latch_ignored", { trigger });
    return false;
  }
  const changed = !state.overlayRecordingLatched;
  state.overlayRecordingLatched = true;
  state.activeRecordingTriggerContext = trigger;
  logLatchDiagnostic("runtime_latch_active_recording", { changed, trigger });
  if (changed) {
    playLatchCueIfEnabled();
    publishOverlayState();
  }
  return changed;
}

interface ActiveRecording {
  task: VoiceSessionTask;
  trigger: TriggerContext | null;
  improveWriting: boolean;
}

function switchCopilotContext(
  task: VoiceSessionTask,
  previousTask: VoiceSessionTask,
): CopilotContextSnapshot | null {
  if (isCopilotTask(task)) return captureCopilotContext(state.recording);
  if (isCopilotTask(previousTask)) {
    state.recording.copilotContext = null;
    startOverlayAppBadgeCapture();
  }
  return null;
}

function takeTask(task: VoiceSessionTask, trigger: TriggerContext | null): void {
  state.currentMode = task;
  state.activeRecordingMode = task;
  if (trigger) state.activeRecordingTriggerContext = trigger;
  if (!isCopilotTask(task)) applyImproveWriting(task === "dictation");
}

/** The status line names the task only while it is recorded. */
function showTask(): void {
  if (state.dictationStatusState.startsWith("recording-")) showRecording();
  else publishOverlayState();
}

/** What the newest switch began with. */
let newest: ActiveRecording | null = null;

/** Goes back to the task that the server has. */
function undoSwitch(previous: ActiveRecording, refusedTask: VoiceSessionTask): void {
  // The user may have switched again, also there and back; that answer is still to come.
  if (newest !== previous) return;
  const task = state.acknowledgedRecordingMode ?? previous.task;
  switchCopilotContext(task, refusedTask);
  takeTask(task, previous.trigger);
  if (isCopilotTask(task)) applyImproveWriting(previous.improveWriting);
  showTask();
}

async function isAcceptedByServer(
  task: VoiceSessionTask,
  previous: ActiveRecording,
): Promise<boolean> {
  const { recording } = state;
  const answer = await recording.activeRealtimeSession?.requestTaskSwitch?.(task);
  if (!isCurrent(recording)) return false;
  if (answer === false) undoSwitch(previous, task);
  else recording.acknowledgedRecordingMode = task;
  return answer !== false;
}

/** Gives the running recording another task; false when it keeps the one it has. */
export async function switchMutableRecordingTask(
  target: VoiceSessionTask,
  trigger: TriggerContext | null,
  switchSessionTask: (task: VoiceSessionTask) => unknown,
): Promise<boolean> {
  // From the stop on, the service works on the task that it has.
  if (state.pendingStopRequestedAtMs !== null) return false;
  const transport = state.activeRecordingTransport;
  const previous: ActiveRecording = {
    task: getActiveTask(),
    trigger: state.activeRecordingTriggerContext,
    improveWriting: state.overlayImproveWritingEnabled,
  };
  if (target === previous.task || !canSwitchMutableRecordingTask(target)) return false;

  newest = previous;
  const context = switchCopilotContext(target, previous.task);
  takeTask(target, trigger);
  // The chat panel takes the question as a transcription: the server's task stays as it is.
  const needsServer = transport === "realtime" && target !== "copilotChat";
  if (!needsServer) state.acknowledgedRecordingMode = target;
  else if (!(await isAcceptedByServer(target, previous))) return false;

  if (transport !== "local-realtime" && isLatchTriggerContext(trigger)) {
    state.overlayRecordingLatched = true;
    playLatchCueIfEnabled();
  }
  showTask();
  switchSessionTask(target);
  if (context && shouldOpenCopilotChatPanelOnHotkeyStart(target, trigger)) {
    openCopilotChatPanelForHotkeyStart(context, state.overlayCopilotOptions.includeScreenshot);
  }
  return true;
}
