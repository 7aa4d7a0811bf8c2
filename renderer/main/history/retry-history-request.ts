import { describeHistoryRetryResult } from "../../../src/shared/history/history-retry-result.ts";
import { formatHistoryActionError } from "./history-item.ts";
import { invalidateRequestHistoryQueries, loadRequestHistoryEntry } from "./history-queries.ts";
import { useHistoryUiStore } from "./history-ui-store.ts";
import { runHistoryRetry } from "./run-history-retry.ts";

/** Runs a stored request again, unless another one is running; its line tells how it goes. */
export async function retryHistoryRequest(id: number, progressMessage: string): Promise<void> {
  const { retryInFlightRequestId, setRetryInFlightRequestId, setRetryStatus } =
    useHistoryUiStore.getState();
  if (retryInFlightRequestId !== null) return;
  setRetryInFlightRequestId(id);
  setRetryStatus(id, progressMessage);
  try {
    const { message, isError } = describeHistoryRetryResult(
      await runHistoryRetry(await loadRequestHistoryEntry(id)),
    );
    setRetryStatus(id, message, isError);
    await invalidateRequestHistoryQueries();
  } catch (error) {
    setRetryStatus(id, formatHistoryActionError("Retry failed", error), true);
  } finally {
    // The history may have been cleared meanwhile, and another retry begun.
    if (useHistoryUiStore.getState().retryInFlightRequestId === id) setRetryInFlightRequestId(null);
  }
}
