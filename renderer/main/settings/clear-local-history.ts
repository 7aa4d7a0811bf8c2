import { emitHistoryRequestsUpdated } from "../../../src/shared/history/history-notices.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { isActivityBusy } from "../state/activity-busy.ts";
import { useHistoryUiStore } from "../state/history-ui-store.ts";
import { queryClient } from "../state/query-client.ts";
import { reportDeletedMeetings } from "../state/voice-commands.ts";

export type HistoryClearKind = "requests" | "meetings";

/** Rejects with a text for the user. */
export async function clearLocalHistory(kind: HistoryClearKind): Promise<void> {
  if (isActivityBusy()) {
    throw new Error("Wait until recording and processing finish before clearing history.");
  }
  const answer = await (kind === "requests"
    ? bridge().clearHistory()
    : bridge().clearMeetingEntries());
  if (!answer.success) {
    throw new Error(answer.error || "History could not be cleared. Please try again.");
  }
  const history = useHistoryUiStore.getState();
  if (kind === "requests") history.clearRequestsState();
  else history.clearMeetingsState();
  await queryClient.invalidateQueries({ queryKey: ["history"] });
  // The statistics count what is there.
  if (kind === "requests") emitHistoryRequestsUpdated();
  else reportDeletedMeetings();
}
