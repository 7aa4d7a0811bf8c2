import type { HistoryRetryResult } from "../engine/engine-commands.ts";
import { formatUserFacingErrorText } from "../errors/user-facing-error.ts";
import { bridge } from "../ipc/page-bridge.ts";
import type { HistoryStatus } from "./history-entry-payload.ts";
import type { HistoryListItem } from "./history-records.ts";

// Apart from the retry itself, so that the main window can use it without loading the engine.

export interface HistoryRetryApplied {
  itemId: number;
  status: HistoryStatus;
  errorMessage: string;
  warningMessage: string;
}

export interface HistoryRetryStatus {
  message: string;
  isError: boolean;
}

type Texts = { finalText: string | null; originalText: string | null };

const hasText = ({ finalText, originalText }: Texts) =>
  `${finalText ?? ""}${originalText ?? ""}`.trim() !== "";

/**
 * Writes a retry's outcome over its entry. One that failed leaves it as it is, with what was
 * understood the first time and why it went wrong, unless it brings the first words. Either way the
 * next retry finds the entry under the same request id.
 */
export async function applyHistoryRetryResult(
  item: Pick<HistoryListItem, "id" | "requestId"> & Texts,
  result: HistoryRetryResult,
): Promise<HistoryRetryApplied> {
  const itemId = Number(item.id);
  if (!Number.isFinite(itemId) || itemId <= 0) {
    throw new Error("Retry is unavailable: invalid history item.");
  }
  const hasFailed = result.status === "error";
  const entry = hasFailed
    ? { ...result.historyPayload, requestId: item.requestId }
    : result.historyPayload;
  if (!hasFailed || (hasText(entry) && !hasText(item))) {
    const answer = await bridge().updateHistoryEntry(itemId, entry);
    if (!answer.success) throw new Error(answer.error || "Failed to update history entry.");
    if (!answer.updated) throw new Error("Failed to update history entry.");
  }
  const { status, errorMessage, warningMessage } = result;
  return { itemId, status, errorMessage, warningMessage };
}

export function describeHistoryRetryResult({
  status,
  errorMessage,
  warningMessage,
}: Omit<HistoryRetryApplied, "itemId">): HistoryRetryStatus {
  if (status === "error") {
    const message = formatUserFacingErrorText(errorMessage || "Retry failed", "history retry");
    return { message, isError: true };
  }
  if (status === "warning") {
    const warning = warningMessage || "Used fallback output.";
    return { message: `Retry completed with warning: ${warning}`, isError: false };
  }
  return { message: "Retry completed successfully.", isError: false };
}
