import type { HistoryEntryDetail } from "../../../src/shared/history/history-records.ts";
import {
  applyHistoryRetryResult,
  type HistoryRetryApplied,
} from "../../../src/shared/history/history-retry-result.ts";
import { callEngineCommand } from "../state/engine-client.ts";

/** Has the engine hear the stored recording again, and writes what it understood. */
export async function runHistoryRetry(
  item: HistoryEntryDetail,
  mayLeaveComputer: boolean,
): Promise<HistoryRetryApplied> {
  const request = { item, mayLeaveComputer };
  return applyHistoryRetryResult(item, await callEngineCommand("processHistoryRetry", request));
}
