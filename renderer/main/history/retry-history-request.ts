import { describeHistoryRetryResult } from "../../../src/shared/history/history-retry-result.ts";
import { useHistoryUiStore } from "../state/history-ui-store.ts";
import { formatHistoryActionError } from "./history-item.ts";
import { invalidateRequestHistoryQueries, loadRequestHistoryEntry } from "./history-queries.ts";
import { runHistoryRetry } from "./run-history-retry.ts";

/** Runs a stored request again, unless another one is running; its line tells how it goes. */
export async function retryHistoryRequest(
  id: number,
  progressMessage: string,
  mayLeaveComputer: boolean,
): Promise<void> {
  const { retryInFlightRequestId, setRetryInFlightRequestId, setRetryStatus } =
    useHistoryUiStore.getState();
  if (retryInFlightRequestId !== null) return;
  setRetryInFlightRequestId(id);
  setRetryStatus(id, progressMessage);
  try {
    const result = await runHistoryRetry(await loadRequestHistoryEntry(id), mayLeaveComputer);
    const { message, isError } = describeHistoryRetryResult(result);
    setRetryStatus(id, message, isError);
    await invalidateRequestHistoryQueries();
  } catch (error) {
    setRetryStatus(id, formatHistoryActionError("Retry failed", error), true);
  } finally {
    // The history may have been cleared meanwhile, and another retry begun.
    if (useHistoryUiStore.getState().retryInFlightRequestId === id) setRetryInFlightRequestId(null);
  }
}
