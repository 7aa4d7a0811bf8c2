import { create } from "zustand";
import type { DictationUiSnapshot, EngineState } from "../../../src/shared/engine/engine-state.ts";
import { subscribeEngineState } from "./engine-client.ts";
import { updateRuntimeField } from "./runtime-state.ts";

interface DictationSnapshotStore {
  dictationSnapshot: DictationUiSnapshot;
  voiceSessionSnapshot: EngineState["voiceSession"];
}

/** What shows until the engine speaks, and again after it is gone. */
export const IDLE_DICTATION: DictationUiSnapshot = {
  statusText: "Idle",
  statusState: "idle",
  errorMessage: "",
  lastText: "-",
  lastRequestId: null,
  micDataState: "idle",
  micDisabled: false,
  micAriaBusy: "false",
  micAriaLabel: "Start transcription",
  micTitle: "Start transcription",
  copyDisabled: true,
  copyButtonCopied: false,
  copyTitle: "Copy latest output",
};

const NOTHING_KNOWN: DictationSnapshotStore = {
  dictationSnapshot: IDLE_DICTATION,
  voiceSessionSnapshot: { active: null, terminal: null },
};

const NOTHING_RECORDED: EngineState["recording"] = {
  isRecording: false,
  isProcessing: false,
  currentMode: "transcription",
  overlayImproveWritingEnabled: false,
};

export const useDictationSnapshotStore = create<DictationSnapshotStore>(() => NOTHING_KNOWN);

const { setState } = useDictationSnapshotStore;

function applyRecordingFlags(recording: EngineState["recording"]): void {
  updateRuntimeField("isRecording", recording.isRecording);
  updateRuntimeField("isProcessing", recording.isProcessing);
  updateRuntimeField("currentMode", recording.currentMode);
  updateRuntimeField("overlayImproveWritingEnabled", recording.overlayImproveWritingEnabled);
}

export function bindDictationSnapshotStoreToEngineState(): () => void {
  return subscribeEngineState(({ reset, dictation, voiceSession, recording }) => {
    if (reset) {
      setState(NOTHING_KNOWN);
      applyRecordingFlags(NOTHING_RECORDED);
    }
    // In one go: how a session ended goes with what is said of it.
    setState({
      ...(dictation && { dictationSnapshot: dictation }),
      ...(voiceSession && { voiceSessionSnapshot: voiceSession }),
    });
    if (recording) applyRecordingFlags(recording);
  });
}
