import type {
  StopIntent,
  TriggerContext,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import type { OverlayAction } from "../../../src/shared/overlay/overlay-action.ts";
import { isFiniteNumber } from "../../../src/shared/value-kinds.ts";
import {
  publishQuickStartingOverlayState,
  toggleOverlayCopilotScreenshot,
} from "../pill/overlay-publication.ts";
import { isListening, recordingLifecycle, state } from "../state/runtime-state.ts";
import { getActiveTask, isCopilotTask } from "../state/task.ts";
import { logLatchDiagnostic, normalizeTriggerContext } from "../state/trigger.ts";
import { resolveCopilotSwitchMode } from "./task-switching.ts";

const IMPROVE_TOGGLE_SOURCES = ["global-hotkey", "overlay-wand"];

function getTriggeredAtMs(action: OverlayAction): number {
  return isFiniteNumber(action.triggeredAtMs) ? Math.round(action.triggeredAtMs) : Date.now();
}

/** What the pill and the copilot panel ask for, as control actions. */
export function createOverlayActionHandler({
  toggleRecording,
  stopRecordingWithIntent,
  toggleOverlayImproveWriting,
}: {
  toggleRecording: (mode: VoiceSessionTask, trigger: TriggerContext) => Promise<void>;
  stopRecordingWithIntent: (intent: StopIntent) => boolean;
  toggleOverlayImproveWriting: (trigger: TriggerContext | null) => Promise<boolean>;
}): (action: OverlayAction) => Promise<void> {
  async function start(action: OverlayAction): Promise<void> {
    if (isListening() || recordingLifecycle.phase === "preparing") return;
    const source = action.source?.trim() || "overlay-idle-line";
    const latched = source === "overlay-idle-line";
    publishQuickStartingOverlayState("transcription", { latched });
    await toggleRecording("transcription", {
      source,
      event: "overlay-start",
      hotkey: "",
      gesture: latched ? "latch-dictation" : "",
      latched,
      triggeredAtMs: getTriggeredAtMs(action),
    });
  }

  async function switchMode(action: OverlayAction): Promise<void> {
    if (!state.recording.overlayRecordingLatched) return;
    const isToCopilot = action.targetMode === "copilot";
    if (isToCopilot === isCopilotTask(getActiveTask())) return;
    await toggleRecording(isToCopilot ? resolveCopilotSwitchMode() : "transcription", {
      source: "mini-bar-mode-switcher",
      event: isToCopilot ? "toggle-copilot" : "toggle-transcription",
      hotkey: "",
      gesture: isToCopilot ? "latch-copilot" : "latch-dictation",
      latched: true,
      triggeredAtMs: getTriggeredAtMs(action),
    });
  }

  function stop(action: OverlayAction): void {
    const source = action.source?.trim();
    if (source) {
      state.recording.pendingStopTriggerContext = {
        source,
        event: "panel-stop",
        hotkey: "",
        gesture: "",
        latched: false,
        triggeredAtMs: getTriggeredAtMs(action),
      };
    }
    stopRecordingWithIntent("process");
  }

  async function toggleImprove(action: OverlayAction): Promise<void> {
    const source = action.source?.trim() ?? "";
    if (IMPROVE_TOGGLE_SOURCES.includes(source)) {
      await toggleOverlayImproveWriting(normalizeTriggerContext(action));
      return;
    }
    logLatchDiagnostic("overlay_toggle_rejected", {
      reason: "unattributed-toggle",
      actionId: action.actionId ?? "",
      source,
      hotkey: action.hotkey ?? "",
    });
  }

  return async (action) => {
    const { type } = action;
    if (type === "start_transcription") return start(action);
    if (type === "cancel") {
      state.recording.pendingStopTriggerContext = null;
      stopRecordingWithIntent("cancel");
      return;
    }
    if (!state.isRecording) {
      if (type === "stop") stopRecordingWithIntent("process");
      return;
    }
    const isCopilot = getActiveTask() === "copilot";
    if (type === "switch_mode") return switchMode(action);
    if (type === "toggle_improve" && !isCopilot) return toggleImprove(action);
    if (type === "stop") stop(action);
    else if (type === "open_chat" && isCopilot) stopRecordingWithIntent("open_chat");
    else if (type === "toggle_screenshot" && isCopilotTask(getActiveTask())) {
      toggleOverlayCopilotScreenshot();
    }
  };
}
