import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { useHistoryUiStore } from "../history/history-ui-store.ts";
import { useMeetingUiStore } from "../meetings/meeting-ui-store.ts";
import { queryClient } from "../state/query-client.ts";
import {
  isRuntimeProcessing,
  isRuntimeRecording,
  useRuntimeStateField,
} from "../state/runtime-state.ts";

export type HistoryClearKind = "requests" | "meetings";

const isMeetingBusy = ({ snapshot }: ReturnType<typeof useMeetingUiStore.getState>) =>
  snapshot.isMeetingStarting || snapshot.isMeetingActive || snapshot.isMeetingProcessing;
const isRetryBusy = ({ retryInFlightRequestId }: ReturnType<typeof useHistoryUiStore.getState>) =>
  retryInFlightRequestId !== null;

function isActivityBusy(): boolean {
  return (
    isRuntimeRecording() ||
    isRuntimeProcessing() ||
    isMeetingBusy(useMeetingUiStore.getState()) ||
    isRetryBusy(useHistoryUiStore.getState())
  );
}

/** Whether something is being recorded or written that a deletion would hit. */
export function useIsActivityBusy(): boolean {
  const isRecording = useRuntimeStateField("isRecording");
  const isProcessing = useRuntimeStateField("isProcessing");
  const hasMeeting = useMeetingUiStore(isMeetingBusy);
  const hasRetry = useHistoryUiStore(isRetryBusy);
  return isRecording || isProcessing || hasMeeting || hasRetry;
}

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
}
