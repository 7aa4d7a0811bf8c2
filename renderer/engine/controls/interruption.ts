import { teardownQuickRecordingMicrophone } from "../audio/microphone.ts";
import { shouldCancelRecordingForDuration } from "../recording/recording-endings.ts";
import { state } from "../state/runtime-state.ts";
import { getRecordingTask } from "../state/voice-recording.ts";
import { cancelQuickRecording } from "./runtime-actions.ts";

/**
 * Closes the microphone and writes nothing: nobody is there for the text. Answers the request whose
 * words the history keeps.
 */
export function interruptRecording(reason: string): string {
  const { isProcessing, isRecording, pendingStopIntent, recording } = state;
  const isWanted = pendingStopIntent !== "cancel";
  recording.interruption = isWanted ? reason : "";
  const isKept =
    (isRecording || isProcessing) &&
    isWanted &&
    getRecordingTask(recording) !== "copilotChat" &&
    !shouldCancelRecordingForDuration(Date.now() - recording.startedAtMs);
  const { requestId } = recording;
  cancelQuickRecording();
  teardownQuickRecordingMicrophone();
  return isKept ? requestId : "";
}
