/*
 * Keeps the visible history list in step with what gets saved. Notices from the bridge are emitted
 * again as notices of this page, so both sources reach the same check of the open tab and the
 * selected entry. That check either signals a refresh or just invalidates the first page.
 */
import { useEffect } from "react";
import {
  emitHistoryRequestsUpdated,
  emitMeetingHistoryUpdated,
  subscribeHistoryRequestsUpdated,
  subscribeMeetingHistoryUpdated,
} from "../../../src/shared/history/history-notices.ts";
import type { HistoryPage } from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { useHistorySignalsStore } from "../state/history-signals-store.ts";
import { useHistoryUiStore } from "../state/history-ui-store.ts";
import { type HistoryTabId, mainViewStore } from "../state/main-view-store.ts";
import { queryClient } from "../state/query-client.ts";
import { HISTORY_KEYS } from "./history-queries.ts";
import { HISTORY_PAGE_SIZE } from "./use-history-panel.ts";

function refreshIfShown(tab: HistoryTabId): void {
  const { activeTab, activeHistoryTab } = mainViewStore.getState();
  if (activeTab !== "history" || activeHistoryTab !== tab) return;
  const { selectedMeetingId, selectedRequestId } = useHistoryUiStore.getState();
  const [selectedId, queryKey] =
    tab === "meetings"
      ? [selectedMeetingId, HISTORY_KEYS.meetingPage(HISTORY_PAGE_SIZE, 0)]
      : [selectedRequestId, HISTORY_KEYS.requestPage(HISTORY_PAGE_SIZE, 0)];
  // Reads the first page from the cache without fetching. If it isn't cached or is empty, `newest`
  // is undefined, and a selected entry then counts as an older one.
  const newest = queryClient.getQueryData<HistoryPage<{ id: number }>>(queryKey)?.items[0];
  // With 42 as the newest, a selection of 42 or none signals a refresh; with 37 selected, only the
  // cached page is invalidated and the selection stays.
  if (!selectedId || selectedId === newest?.id) {
    useHistorySignalsStore.getState().requestHistoryRefresh(tab, true);
  } else {
    // Somebody reads an older one, and may dictate into another window meanwhile.
    void queryClient.invalidateQueries({ queryKey });
  }
}

/** Tells this window of what is saved elsewhere, and shows it to whoever is looking at the newest. */
export function useHistoryAutoRefresh(): void {
  useEffect(() => {
    const stops = [
      subscribeHistoryRequestsUpdated(() => refreshIfShown("requests")),
      subscribeMeetingHistoryUpdated(() => refreshIfShown("meetings")),
      bridge().onHistoryChanged((kind) => {
        // Any kind other than `requests` goes on and is handled as meetings.
        if (kind === "requests") return emitHistoryRequestsUpdated();
        // Its speakers may have been named while somebody reads it.
        void queryClient.invalidateQueries({ queryKey: HISTORY_KEYS.meetingEntries });
        emitMeetingHistoryUpdated();
      }),
    ];
    // Ends all three subscriptions; any left over would handle each notice once more after a
    // remount.
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}
