import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import type { OperationResult } from "../../../src/shared/ipc/operation-result.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { MeetingSettings } from "../../../src/shared/settings/app-config.ts";
import { showRuntimeFailureToast } from "../pill/toasts.ts";
import { writeTextToClipboard } from "../state/dictation-panel.ts";
import { state } from "../state/runtime-state.ts";
import { startMeeting } from "./meeting-start.ts";
import { stopMeeting } from "./meeting-stop.ts";
import {
  isMeetingActive,
  isMeetingBusy,
  readMeetingTranscript,
  setMeetingError,
  setMeetingIssue,
  updateMeetingView,
} from "./meeting-view.ts";

const COPY_FEEDBACK_MS = 1200;

/** Answers at once: a start or a stop takes its time, and the view shows how far it is. */
export function toggleMeeting(): void {
  if (isMeetingActive()) void stopMeeting();
  else if (!isMeetingBusy()) void startMeeting();
}

/** Shows the choice at once, and takes it back when it can't be kept. */
async function changeMeetingSettings(
  change: Partial<MeetingSettings>,
  save: () => Promise<OperationResult>,
  failureText: string,
): Promise<string> {
  const { config } = state;
  if (config) state.config = { ...config, meeting: { ...config.meeting, ...change } };
  const changed = state.config;
  try {
    const answer = await save();
    if (answer.success) return "";
    throw new Error(answer.error || failureText);
  } catch (error) {
    if (state.config === changed) state.config = config;
    const message = errorMessage(error);
    setMeetingError(message);
    return message;
  }
}

export async function setMeetingCaptureMode(mode: string): Promise<boolean> {
  if (isMeetingBusy()) return false;
  const captureMode = mode === "microphone" ? "microphone" : "both";
  const failure = await changeMeetingSettings(
    { captureMode },
    () => bridge().saveMeetingCaptureMode({ captureMode }),
    "Could not save meeting audio sources.",
  );
  if (!failure) return true;
  showRuntimeFailureToast(failure, {
    title: "Meeting audio sources",
    dedupeKey: "meeting:capture_mode_save_failed",
    retryable: false,
  });
  return false;
}

export async function setMeetingIdentifySpeakers(identifySpeakers: boolean): Promise<boolean> {
  if (isMeetingBusy()) return false;
  const failure = await changeMeetingSettings(
    { identifySpeakers },
    () => bridge().saveMeetingIdentifySpeakers({ identifySpeakers }),
    "Could not save speaker identification.",
  );
  return !failure;
}

export async function copyMeetingTranscript(): Promise<void> {
  const { finalText: text } = readMeetingTranscript();
  if (!text) return;
  try {
    await writeTextToClipboard(text);
    setMeetingIssue("copy", "");
    updateMeetingView({ copyButtonLabel: "Copied!" });
    setTimeout(() => updateMeetingView({ copyButtonLabel: "Copy Transcript" }), COPY_FEEDBACK_MS);
  } catch (error) {
    const message = `Copy failed: ${errorMessage(error)}`;
    setMeetingIssue("copy", message);
    showRuntimeFailureToast(message, {
      title: "Copy failed",
      dedupeKey: "meeting:copy_failed",
      retryable: false,
    });
  }
}
