/*
 * Holds the dictation state that the engine last reported and the reason a button press failed,
 * and sends the two button commands. The engine's state comes in through the subscription, while
 * the commands go out through tellFailure, which writes only the error text. A command's result is
 * not read here: what a press changed shows once the engine reports it.
 */
import { create } from "zustand";
import { callEngineCommand, subscribeEngineState } from "../../src/shared/engine/engine-client.ts";
import type { DictationUiSnapshot } from "../../src/shared/engine/engine-state.ts";
import { formatUserFacingErrorText } from "../../src/shared/errors/user-facing-error.ts";

interface DictationSnapshotStore {
  dictationSnapshot: DictationUiSnapshot;
  /** Why the last press of a button never reached the engine. */
  commandError: string;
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

export const useDictationSnapshotStore = create<DictationSnapshotStore>(() => ({
  dictationSnapshot: IDLE_DICTATION,
  commandError: "",
}));

const { getState, setState } = useDictationSnapshotStore;

export function bindDictationSnapshotStoreToEngineState(): () => void {
  return subscribeEngineState(({ reset, dictation }) => {
    // Reset is handled first, so a message that carries both ends on the new snapshot and not on
    // the idle one. A reset alone leaves commandError standing.
    if (reset) setState({ dictationSnapshot: IDLE_DICTATION });
    if (dictation) setState({ dictationSnapshot: dictation, commandError: "" });
  });
}

async function tellFailure(command: Promise<unknown>): Promise<void> {
  // Cleared before the call, so an old message is not shown while the new command is under way.
  setState({ commandError: "" });
  try {
    await command;
  } catch (error) {
    // An engine at work tells its own failures; a late answer is none.
    if (getState().dictationSnapshot.statusState !== "idle") return;
    setState({ commandError: formatUserFacingErrorText(error, "voice engine") });
  }
}

export function toggleTranscription(): Promise<void> {
  const trigger = {
    source: "ui-button",
    event: "ui-mic-toggle",
    hotkey: "",
    triggeredAtMs: Date.now(),
  };
  return tellFailure(callEngineCommand("toggleRecording", "transcription", trigger));
}

export function copyLastText(): Promise<void> {
  return tellFailure(callEngineCommand("copyLastTranscription"));
}
