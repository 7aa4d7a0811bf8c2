/*
 * Hands the toolbar the history signals together with its refresh and clear handlers. Both
 * handlers read the stores at the moment they are called, so they act on the tab that is active
 * then and need no values from a render.
 */
import { useHistorySignalsStore } from "../state/history-signals-store.ts";
import { useHistoryUiStore } from "../state/history-ui-store.ts";
import { mainViewStore } from "../state/main-view-store.ts";

const isSelected = (id: number | null) => id !== null && id > 0;

function handleHistoryRefresh(): void {
  const { activeHistoryTab } = mainViewStore.getState();
  const { selectedMeetingId, selectedRequestId } = useHistoryUiStore.getState();
  const selectedId = activeHistoryTab === "meetings" ? selectedMeetingId : selectedRequestId;
  const { requestHistoryRefresh } = useHistorySignalsStore.getState();
  // With entry 37 selected the second argument is false; with null or 0 it is true.
  requestHistoryRefresh(activeHistoryTab, !isSelected(selectedId));
}

function handleHistoryClear(): void {
  const { activeHistoryTab } = mainViewStore.getState();
  useHistorySignalsStore.getState().requestHistoryClear(activeHistoryTab);
}

/** The signals that drive the panels, and what the toolbar's two buttons do with them. */
export function useHistoryToolbarActions() {
  return { ...useHistorySignalsStore(), handleHistoryRefresh, handleHistoryClear };
}
