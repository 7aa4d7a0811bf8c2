import type { HistoryRetryResult } from "../../../src/shared/engine/engine-commands.ts";
import { getRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import type {
  HistoryEntryDetail,
  HistoryListItem,
} from "../../../src/shared/history/history-records.ts";
import {
  applyHistoryRetryResult,
  describeHistoryRetryResult,
  type HistoryRetryApplied,
} from "../../../src/shared/history/history-retry-result.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { persistWaitingHistoryEntries } from "../history/persist-entry.ts";
import { showRetryOnPill } from "../pill/overlay-publication.ts";
import { showRuntimeFailureToast, showRuntimeToast } from "../pill/toasts.ts";
import {
  setError,
  setLastTranscriptionRequestId,
  setLastTranscriptionText,
} from "../state/dictation-panel.ts";
import { deliverHistoryRetryOutput, processHistoryRetryRequest } from "./history-retry.ts";

const RETRY_SEARCH_LIMIT = 20;
const PASTE_HINT = "Text copied to clipboard — press Ctrl+V to paste.";

type RetryCandidate = Pick<HistoryListItem, "id" | "requestId" | "status" | "audioSizeBytes">;

/** The newest failed recording that still has its audio. */
export function findRetryableFailedEntry<Row extends RetryCandidate>(
  rows: readonly Row[],
  requestId = "",
): Row | undefined {
  const wantedId = requestId.trim();
  return rows.find(
    (row) =>
      row.status === "error" &&
      Number(row.audioSizeBytes) > 0 &&
      (!wantedId || row.requestId === wantedId),
  );
}

async function loadFailedEntry(requestId: string) {
  // On a full disk it is not in the history yet, and there may be room by now.
  await persistWaitingHistoryEntries();
  const page = await bridge().listHistory({ limit: RETRY_SEARCH_LIMIT, offset: 0 });
  const candidate = findRetryableFailedEntry(page.items ?? [], requestId);
  if (!candidate) throw new Error("No failed recording with audio is available to retry.");
  const { item } = await bridge().getHistoryEntry(Number(candidate.id));
  if (!item) throw new Error("The failed recording is no longer available.");
  return item;
}

/** Whoever clicked the toast is in another program, and sees no line in the main window. */
function showRetryFailure(failure: unknown, requestId = ""): void {
  showRuntimeFailureToast(failure, { title: "history retry", cooldownMs: 0, requestId });
}

/** What was understood is written also when the history can't take it: the entry stays as it was. */
async function saveRetryResult(
  item: HistoryEntryDetail,
  result: HistoryRetryResult,
): Promise<Omit<HistoryRetryApplied, "itemId">> {
  try {
    return await applyHistoryRetryResult(item, result);
  } catch (error) {
    if (result.status === "error") throw error;
    console.warn("[history-retry] not saved:", errorMessage(error));
    return result;
  }
}

async function retryFailedRecording(requestId: string): Promise<void> {
  const item = await loadFailedEntry(requestId);
  const result = await processHistoryRetryRequest({ item });
  const { message } = describeHistoryRetryResult(await saveRetryResult(item, result));
  const config = getRuntimeField("config");
  const delivery = await deliverHistoryRetryOutput({ item, result, config });
  if (!delivery) {
    setError(message);
    if (result.status === "error") {
      showRetryFailure(result.errorMessage || "Retry failed", item.requestId);
    }
    return;
  }
  const { finalText, requestId: outputRequestId } = result.historyPayload;
  setLastTranscriptionText(delivery.insertedText || finalText);
  setLastTranscriptionRequestId(outputRequestId ?? item.requestId);
  console.info(
    "[history-retry] output-delivered",
    JSON.stringify({
      requestId: item.requestId,
      outputRequestId: outputRequestId ?? "",
      channel: delivery.channel,
      textLength: finalText.length,
    }),
  );
  const isOnClipboard =
    delivery.channel === "clipboard-fallback" || delivery.channel === "clipboard";
  setError(isOnClipboard ? `${message} ${PASTE_HINT}` : message);
  if (isOnClipboard) {
    showRuntimeToast({ title: "Transcription copied", message: PASTE_HINT, variant: "info" });
  }
}

export async function retryFailedRecordingFromToast(requestId: string): Promise<void> {
  const clearPill = showRetryOnPill();
  try {
    await retryFailedRecording(requestId);
  } catch (error) {
    showRetryFailure(error);
    throw error;
  } finally {
    clearPill();
  }
}
