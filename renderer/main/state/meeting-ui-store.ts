import { create } from "zustand";
import { subscribeEngineState } from "../../../src/shared/engine/engine-client.ts";
import type { MeetingUiSnapshot } from "../../../src/shared/engine/engine-state.ts";

/** What shows until the engine speaks, and again after it is gone. */
export const IDLE_MEETING: MeetingUiSnapshot = {
  statusText: "Ready",
  statusState: "idle",
  timerText: "00:00",
  errorMessage: "",
  isMeetingStarting: false,
  isMeetingActive: false,
  isMeetingProcessing: false,
  toggleLabel: "Start Meeting",
  toggleDisabled: false,
  toggleIsRecording: false,
  captureMode: "both",
  captureModeDisabled: false,
  identifySpeakers: true,
  identifySpeakersDisabled: false,
  copyVisible: false,
  copyButtonLabel: "Copy Transcript",
  transcriptEmptyText: "Start a meeting to begin transcribing.",
  utterances: [],
  finalizedUtterances: [],
  provisionalUtterances: [],
  paragraphs: [],
  speakerNames: {},
  speakerLabels: [],
};

export const useMeetingUiStore = create<{ snapshot: MeetingUiSnapshot }>(() => ({
  snapshot: IDLE_MEETING,
}));

/**
 * For the window's whole life, not only while the meeting is looked at: History and Settings ask
 * here whether a meeting is running before they offer to delete anything of it.
 */
export function bindMeetingUiStoreToEngineState(): () => void {
  return subscribeEngineState(({ reset, meeting }) => {
    if (reset) useMeetingUiStore.setState({ snapshot: IDLE_MEETING });
    if (meeting) useMeetingUiStore.setState({ snapshot: meeting });
  });
}
