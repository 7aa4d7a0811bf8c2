import { create } from "zustand";
import type { HistoryTabId } from "./main-view-store.ts";

interface HistoryRefreshSignal {
  nonce: number;
  autoSelectLatest: boolean;
}

/** Only a change of a nonce says something, never its value. */
interface HistorySignalsStore {
  historyRequestsRefreshSignal: HistoryRefreshSignal;
  historyMeetingsRefreshSignal: HistoryRefreshSignal;
  historyRequestsClearNonce: number;
  historyMeetingsClearNonce: number;
  requestHistoryRefresh(tab: HistoryTabId, autoSelectLatest?: boolean): void;
  requestHistoryClear(tab: HistoryTabId): void;
}

const NO_SIGNAL: HistoryRefreshSignal = { nonce: 0, autoSelectLatest: true };

export const useHistorySignalsStore = create<HistorySignalsStore>((set) => ({
  historyRequestsRefreshSignal: NO_SIGNAL,
  historyMeetingsRefreshSignal: NO_SIGNAL,
  historyRequestsClearNonce: 0,
  historyMeetingsClearNonce: 0,
  requestHistoryRefresh: (tab, autoSelectLatest = true) =>
    set((signals) => {
      const key =
        tab === "meetings" ? "historyMeetingsRefreshSignal" : "historyRequestsRefreshSignal";
      return { [key]: { nonce: signals[key].nonce + 1, autoSelectLatest } };
    }),
  requestHistoryClear: (tab) =>
    set((signals) => {
      const key = tab === "meetings" ? "historyMeetingsClearNonce" : "historyRequestsClearNonce";
      return { [key]: signals[key] + 1 };
    }),
}));
