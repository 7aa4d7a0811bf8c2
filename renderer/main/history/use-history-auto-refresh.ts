import { useEffect } from "react";
import {
  subscribeHistoryRequestsUpdated,
  subscribeMeetingHistoryUpdated,
} from "../../../src/shared/history/history-notices.ts";
import { useHistorySignalsStore } from "../state/history-signals-store.ts";
import { type HistoryTabId, mainViewStore } from "../state/main-view-store.ts";

function refreshIfShown(tab: HistoryTabId): void {
  const { activeTab, activeHistoryTab } = mainViewStore.getState();
  if (activeTab !== "history" || activeHistoryTab !== tab) return;
  useHistorySignalsStore.getState().requestHistoryRefresh(tab, true);
}

/** Shows what was just saved to whoever is looking at the history. */
export function useHistoryAutoRefresh(): void {
  useEffect(() => {
    const stops = [
      subscribeHistoryRequestsUpdated(() => refreshIfShown("requests")),
      subscribeMeetingHistoryUpdated(() => refreshIfShown("meetings")),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}
