import { useHistoryUiStore } from "./history-ui-store.ts";
import { useMeetingUiStore } from "./meeting-ui-store.ts";
import { isRuntimeProcessing, isRuntimeRecording, useRuntimeStateField } from "./runtime-state.ts";

const isMeetingBusy = ({ snapshot }: ReturnType<typeof useMeetingUiStore.getState>) =>
  snapshot.isMeetingStarting || snapshot.isMeetingActive || snapshot.isMeetingProcessing;
const isRetryBusy = ({ retryInFlightRequestId }: ReturnType<typeof useHistoryUiStore.getState>) =>
  retryInFlightRequestId !== null;

/** The same as `useIsActivityBusy`, asked at the moment of a deletion. */
export function isActivityBusy(): boolean {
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
