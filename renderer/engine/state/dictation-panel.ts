/*
 * Keeps the dictation panel's state: status line, error, last text and copy button. The setters
 * write to the shared runtime state and then emit a complete snapshot, so listeners need not merge
 * anything. Status changes also go out on a second notice without a payload. Copying goes through
 * the bridge or the browser clipboard and shows its success for a short time.
 */
import type { DictationUiSnapshot } from "../../../src/shared/engine/engine-state.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { createNotice } from "../../../src/shared/notice.ts";
import { hasAttention, recordingLifecycle, state } from "./runtime-state.ts";
import type { VoiceRecording } from "./voice-recording.ts";

const COPY_FEEDBACK_MS = 1200;
const NO_TEXT_YET = "-";
/**
 * Like the dash above, this is shown in place of a text and is never copied; getCopyableLastText
 * treats both as no text.
 */
const EMPTY_OUTPUT = "(empty)";

const notice = createNotice<DictationUiSnapshot>("Dictation UI");

export function getDictationUiSnapshot(): DictationUiSnapshot {
  const statusState = state.dictationStatusState || "idle";
  const isProcessing = statusState === "processing";
  // Any state that begins with "recording" counts, so variants of it get the stop label as well.
  const micLabel = statusState.startsWith("recording") ? "Stop recording" : "Start transcription";
  return {
    statusText: state.dictationStatusText || "Idle",
    statusState,
    errorMessage: state.dictationErrorMessage || "",
    lastText: state.dictationLastText || NO_TEXT_YET,
    lastRequestId: state.dictationLastRequestId || null,
    micDataState: statusState,
    // The next sentence may begin while the last one is still being written.
    micDisabled: recordingLifecycle.phase === "preparing",
    micAriaBusy: isProcessing ? "true" : "false",
    micAriaLabel: micLabel,
    micTitle: micLabel,
    copyDisabled: !state.dictationCopyEnabled,
    copyButtonCopied: state.dictationCopyButtonCopied,
    copyTitle: state.dictationCopyButtonCopied ? "Copied" : "Copy latest output",
  };
}

export const subscribeDictationUiState = notice.subscribe;

const notify = () => notice.emit(getDictationUiSnapshot());

const statusChange = createNotice("Status");

/** The pill follows the status line. */
export const onStatusChange = statusChange.subscribe;

/**
 * Empty arguments fall back to "Idle" and "idle". The state is complete before either notice goes
 * out, and panel listeners hear of it before status listeners. The tooltip is stored but is not
 * part of the panel's snapshot.
 */
export function setStatus(text = "", statusState = "", tooltip = ""): void {
  state.dictationStatusText = text || "Idle";
  state.dictationStatusState = statusState || "idle";
  state.dictationStatusTooltip = tooltip;
  notify();
  statusChange.emit();
}

/** How far the text of a recording is, unless the next one is being spoken. */
export function showProgress(recording: VoiceRecording, text: string, tooltip = ""): void {
  if (hasAttention(recording)) setStatus(text, "processing", tooltip);
}

export function setError(message = ""): void {
  state.dictationErrorMessage = message || "";
  notify();
}

function getCopyableLastText(): string {
  const text = (state.dictationLastText || "").trim();
  return text === NO_TEXT_YET || text === EMPTY_OUTPUT ? "" : text;
}

export function updateCopyButtonState(): void {
  state.dictationCopyEnabled = getCopyableLastText() !== "";
  notify();
}

function setCopyButtonCopiedState(active: boolean): void {
  state.dictationCopyButtonCopied = active;
  notify();
}

/** Forgets the request id of the text before: set the id after the text. */
export function setLastTranscriptionText(text = ""): void {
  // An empty text is stored as "(empty)", which the copy check below then turns into a disabled
  // button. The three fields are set first, so listeners get a single snapshot with text, id and
  // button in agreement.
  state.dictationLastText = text || EMPTY_OUTPUT;
  state.dictationLastRequestId = null;
  state.dictationCopyButtonCopied = false;
  updateCopyButtonState();
}

export function setLastTranscriptionRequestId(requestId: unknown): void {
  // Stores the trimmed id; a blank string or a value that is not a string becomes null.
  state.dictationLastRequestId = (typeof requestId === "string" && requestId.trim()) || null;
  notify();
}

/**
 * Prefers the bridge and uses the browser's clipboard only when the bridge offers no writer. If
 * neither exists it throws, and a failed write rejects, so the caller has to handle both.
 */
export async function writeTextToClipboard(text: string): Promise<void> {
  const writeClipboard = bridge().writeClipboard;
  if (writeClipboard) {
    await writeClipboard(text);
    return;
  }
  if (!globalThis.navigator?.clipboard?.writeText) throw new Error("Clipboard is not available.");
  await navigator.clipboard.writeText(text);
}

export async function copyLastTranscription(): Promise<void> {
  const text = getCopyableLastText();
  if (!text) return;
  try {
    await writeTextToClipboard(text);
  } catch (error) {
    // The failure is shown in the panel rather than thrown, and the button does not turn to
    // "Copied".
    setError(`Copy failed: ${errorMessage(error)}`);
    return;
  }
  setError("");
  // Without this, the timer of an earlier copy would cut the new feedback short. After copies at 0
  // and 1000 ms, the first timer would end it at 1200 ms; now it lasts until 2200 ms.
  if (state.copyFeedbackTimer) clearTimeout(state.copyFeedbackTimer);
  setCopyButtonCopiedState(true);
  state.copyFeedbackTimer = setTimeout(() => {
    state.copyFeedbackTimer = null;
    setCopyButtonCopiedState(false);
  }, COPY_FEEDBACK_MS);
}
