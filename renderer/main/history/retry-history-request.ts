import { describeHistoryRetryResult } from "../../../src/shared/history/history-retry-result.ts";
import { describeEngineError } from "../state/describe-engine-error.ts";
import { useHistoryUiStore } from "../state/history-ui-store.ts";
import { formatHistoryActionError } from "./history-item.ts";
import { invalidateRequestHistoryQueries, loadRequestHistoryEntry } from "./history-queries.ts";
import { runHistoryRetry } from "./run-history-retry.ts";

/** Runs a stored request again, unless another one is running; its line tells how it goes. */
export async function retryHistoryRequest(id: number, progressMessage: string): Promise<void> {
  const { retryInFlightRequestId, setRetryInFlightRequestId, setRetryStatus } =
    useHistoryUiStore.getState();
  if (retryInFlightRequestId !== null) return;
  setRetryInFlightRequestId(id);
  setRetryStatus(id, progressMessage);
  try {
    const result = await runHistoryRetry(await loadRequestHistoryEntry(id));
    const { message, isError } = describeHistoryRetryResult(result);
    // The engine knows best why: that nobody was heard, for one, is no failure of the history.
    const reason = isError && describeEngineError(result.errorMessage);
    setRetryStatus(id, reason || message, isError);
    await invalidateRequestHistoryQueries();
  } catch (error) {
    setRetryStatus(id, formatHistoryActionError("Retry failed", error), true);
  } finally {
    // The history may have been cleared meanwhile, and another retry begun.
    if (useHistoryUiStore.getState().retryInFlightRequestId === id) setRetryInFlightRequestId(null);
  }
}
