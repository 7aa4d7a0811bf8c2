import { getRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import type {
  BinaryAttachment,
  HistoryEntryPayload,
} from "../../../src/shared/history/history-entry-payload.ts";
import { emitHistoryRequestsUpdated } from "../../../src/shared/history/history-notices.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { RICH_MEDIA_VALUE_LIMITS } from "../../../src/shared/ipc/value-limits.ts";
import { encodeWavAsOggOpus } from "../cloud/ogg-opus-upload.ts";
import { encodeOggOpusInPage } from "../cloud/page-opus-encoder.ts";
import { showRuntimeToast } from "../pill/toasts.ts";
import { setLastTranscriptionRequestId } from "../state/dictation-panel.ts";

const TOAST_DURATION_MS = 3500;
const TOAST_COOLDOWN_MS = 30_000;

/** Of somebody who was signed out before it was saved: the history is closed until a sign-in. */
const waiting: HistoryEntryPayload[] = [];

/** Saves a finished request. A failure is told once and changes nothing else. */
export async function persistHistoryEntry(payload: HistoryEntryPayload): Promise<void> {
  if (!bridge().saveHistoryEntry) return;
  try {
    const answer = await bridge().saveHistoryEntry(await withoutOversizedMedia(payload));
    if (!answer?.success && !getRuntimeField("authState").isAuthenticated) {
      waiting.push(payload);
      return;
    }
    if (!answer?.success) {
      console.error("Failed to save history entry:", answer?.error || "Unknown error.");
      warn("Failed to save this item to local history.", "history:save_failed");
      return;
    }
  } catch (error) {
    console.error("Failed to persist history entry.", errorMessage(error));
    warn("Failed to persist local history entry.", "history:persist_exception");
    return;
  }
  setLastTranscriptionRequestId(payload.requestId);
  emitHistoryRequestsUpdated();
}

export function persistHistoryEntryInBackground(payload: HistoryEntryPayload): void {
  persistHistoryEntry(payload).catch((error) => {
    console.error("Background history persistence failed.", errorMessage(error));
  });
}

export function persistWaitingHistoryEntries(): void {
  for (const payload of waiting.splice(0)) persistHistoryEntryInBackground(payload);
}

const isSmall = (bytes = 0) => bytes <= RICH_MEDIA_VALUE_LIMITS.maxBinaryBytes;

const fits = (attachment: BinaryAttachment | null) => isSmall(attachment?.bytes.byteLength);

/**
 * A channel refuses the whole record over one attachment that is too large, and the uncompressed
 * audio of a dictation reaches that size after some twelve minutes. Its text must not go with it.
 */
async function withoutOversizedMedia(payload: HistoryEntryPayload): Promise<HistoryEntryPayload> {
  const audio = fits(payload.audio) ? payload.audio : await compress(payload.audio);
  return {
    ...payload,
    audio: fits(audio) ? audio : null,
    screenshot: fits(payload.screenshot) ? payload.screenshot : null,
  };
}

async function compress(audio: BinaryAttachment | null): Promise<BinaryAttachment | null> {
  if (!audio) return null;
  const recording = new Blob([audio.bytes], { type: audio.mimeType });
  const encoded = await encodeWavAsOggOpus(recording);
  return encoded && fits(encoded) ? encoded : encodeOggOpusInPage(recording);
}

function warn(message: string, dedupeKey: string): void {
  showRuntimeToast({
    title: "History sync warning",
    message,
    variant: "warning",
    durationMs: TOAST_DURATION_MS,
    dedupeKey,
    cooldownMs: TOAST_COOLDOWN_MS,
  });
}
