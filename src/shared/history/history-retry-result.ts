import type { HistoryRetryResult } from "../engine/engine-commands.ts";
import { bridge } from "../ipc/page-bridge.ts";
import type { HistoryStatus } from "./history-entry-payload.ts";
import type { HistoryListItem } from "./history-records.ts";

// Apart from the retry itself, so that the main window can use it without loading the engine.

export interface HistoryRetryApplied {
  itemId: number;
  status: HistoryStatus;
  explanation: string;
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
  const { status, explanation } = result;
  return { itemId, status, explanation };
}

export function describeHistoryRetryResult({
  status,
  explanation,
}: Omit<HistoryRetryApplied, "itemId">): HistoryRetryStatus {
  if (status === "error") return { message: explanation, isError: true };
  if (status === "warning") {
    return { message: `Retry completed with warning: ${explanation}`, isError: false };
  }
  return { message: "Retry completed successfully.", isError: false };
}
