import { getRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import type {
  BinaryAttachment,
  HistoryEntryPayload,
} from "../../../src/shared/history/history-entry-payload.ts";
import { emitHistoryRequestsUpdated } from "../../../src/shared/history/history-notices.ts";
import type {
  HistorySaveResult,
  HistoryUpdateResult,
} from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { RICH_MEDIA_VALUE_LIMITS } from "../../../src/shared/ipc/value-limits.ts";
import { showRuntimeToast } from "../pill/toasts.ts";
import { setLastTranscriptionRequestId } from "../state/dictation-panel.ts";

const TOAST_DURATION_MS = 3500;
const TOAST_COOLDOWN_MS = 30_000;

/** Whatever is in the way may be gone by then: another program that holds the file, for one. */
const SECOND_TRY_DELAY_MS = 2000;
const LATER_TRY_DELAY_MS = 10_000;
const MAX_WAITING_MEDIA_BYTES = 128 * 1024 * 1024;

/**
 * Not saved yet: the disk is full, or somebody was signed out, and the history is closed until a
 * sign-in. In the order in which they were said.
 */
const waiting = new Set<HistoryEntryPayload>();
/** Of those that take the place of an earlier entry: its row. */
const replacedRows = new WeakMap<HistoryEntryPayload, number>();
const tries = new Map<HistoryEntryPayload, Promise<SaveFailure | null>>();
let laterTry: ReturnType<typeof setTimeout> | undefined;

interface SaveFailure {
  message: string;
  dedupeKey: string;
}

/** Saves a finished request, now or later. Only what must wait for long is told, and only once. */
export async function persistHistoryEntry(entry: HistoryEntryPayload): Promise<void> {
  if (!bridge().saveHistoryEntry) return;
  waiting.add(entry);
  forgetOldestMedia();
  let failure = await save(entry);
  if (!failure) {
    await persistWaitingHistoryEntries();
    return;
  }
  if (!getRuntimeField("authState").isAuthenticated) return;
  if (waiting.has(entry)) {
    await new Promise((resolve) => setTimeout(resolve, SECOND_TRY_DELAY_MS));
    failure = waiting.has(entry) ? await save(entry) : null;
  }
  // A request that failed has its own toast, which offers another try.
  if (failure && entry.status !== "error") warn(failure);
}

export function persistHistoryEntryInBackground(entry: HistoryEntryPayload): void {
  persistHistoryEntry(entry).catch((error) => {
    console.error("Background history persistence failed.", errorMessage(error));
  });
}

/** Another try has written what its entry calls unwritten. */
export function replaceHistoryEntryInBackground(row: number, entry: HistoryEntryPayload): void {
  replacedRows.set(entry, row);
  persistHistoryEntryInBackground(entry);
}

/** Settles when each has been tried, also those that are on their way already. */
export async function persistWaitingHistoryEntries(): Promise<void> {
  await Promise.all([...waiting].map(save));
}

/** Never twice at the same time: the second one would be refused. */
function save(entry: HistoryEntryPayload): Promise<SaveFailure | null> {
  const running = tries.get(entry);
  if (running) return running;
  const attempt = trySaving(entry).finally(() => {
    tries.delete(entry);
    clearTimeout(laterTry);
    laterTry = setTimeout(tryLater, LATER_TRY_DELAY_MS);
  });
  tries.set(entry, attempt);
  return attempt;
}

/** One goes first: a disk may be full all day, and hotkeys wait for each try. */
async function tryLater(): Promise<void> {
  const newest = [...waiting].at(-1);
  // A sign-in saves them by itself.
  if (!newest || !getRuntimeField("authState").entitlements.historyAccess) return;
  if (!(await save(newest))) await persistWaitingHistoryEntries();
}

function send(entry: HistoryEntryPayload): Promise<HistorySaveResult | HistoryUpdateResult> {
  const row = replacedRows.get(entry);
  return row === undefined
    ? bridge().saveHistoryEntry(withoutOversizedMedia(entry))
    : bridge().updateHistoryEntry(row, entry);
}

async function trySaving(entry: HistoryEntryPayload): Promise<SaveFailure | null> {
  try {
    const answer = await send(entry);
    if (!answer?.success) {
      // The next account must not get these words.
      if (answer && "isForbidden" in answer) waiting.delete(entry);
      console.error("Failed to save history entry:", answer?.error || "Unknown error.");
      return {
        message: "Failed to save this item to local history.",
        dedupeKey: "history:save_failed",
      };
    }
  } catch (error) {
    console.error("Failed to persist history entry.", errorMessage(error));
    return {
      message: "Failed to persist local history entry.",
      dedupeKey: "history:persist_exception",
    };
  }
  waiting.delete(entry);
  setLastTranscriptionRequestId(entry.requestId);
  emitHistoryRequestsUpdated();
  return null;
}

/** A disk may be full all day. The texts weigh nothing, the sound would fill the memory too. */
function forgetOldestMedia(): void {
  let bytes = 0;
  for (const entry of [...waiting].reverse()) {
    bytes += (entry.audio?.bytes.length ?? 0) + (entry.screenshot?.bytes.length ?? 0);
    if (bytes > MAX_WAITING_MEDIA_BYTES) Object.assign(entry, { audio: null, screenshot: null });
  }
}

const fits = (attachment: BinaryAttachment | null) =>
  (attachment?.bytes.byteLength ?? 0) <= RICH_MEDIA_VALUE_LIMITS.maxBinaryBytes;

/** A channel refuses the whole record over one attachment that is too large. */
const withoutOversizedMedia = ({ audio, screenshot, ...entry }: HistoryEntryPayload) => ({
  ...entry,
  audio: fits(audio) ? audio : null,
  screenshot: fits(screenshot) ? screenshot : null,
});

function warn(failure: SaveFailure): void {
  showRuntimeToast({
    ...failure,
    title: "History sync warning",
    variant: "warning",
    durationMs: TOAST_DURATION_MS,
    cooldownMs: TOAST_COOLDOWN_MS,
  });
}
