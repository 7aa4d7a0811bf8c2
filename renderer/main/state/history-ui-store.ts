import { create } from "zustand";
import type { HistoryRetryStatus } from "../../../src/shared/history/history-retry-result.ts";

/** An id that is not above 0 selects nothing, like null. */
type SelectedId = number | null;

export interface HistoryUiStore {
  selectedRequestId: SelectedId;
  /** One retry at a time in this window, wherever it was started. */
  retryInFlightRequestId: SelectedId;
  retryStatusById: Readonly<Record<number, HistoryRetryStatus>>;
  selectedMeetingId: SelectedId;
  setSelectedRequestId(id: SelectedId): void;
  setRetryInFlightRequestId(id: SelectedId): void;
  setRetryStatus(id: number, message: string, isError?: boolean): void;
  clearRequestsState(): void;
  setSelectedMeetingId(id: SelectedId): void;
  clearMeetingsState(): void;
}

const toSelectedId = (id: SelectedId): SelectedId => (Number.isFinite(id) ? id : null);

/** What History and the Dictation tab's recent requests share. */
export const useHistoryUiStore = create<HistoryUiStore>((set) => ({
  selectedRequestId: null,
  retryInFlightRequestId: null,
  retryStatusById: {},
  selectedMeetingId: null,
  setSelectedRequestId: (id) => set({ selectedRequestId: toSelectedId(id) }),
  setRetryInFlightRequestId: (id) => set({ retryInFlightRequestId: toSelectedId(id) }),
  setRetryStatus(id, message, isError = false) {
    if (!Number.isFinite(id) || id <= 0) return;
    set(({ retryStatusById }) => ({
      retryStatusById: { ...retryStatusById, [id]: { message, isError } },
    }));
  },
  clearRequestsState: () =>
    set({ selectedRequestId: null, retryInFlightRequestId: null, retryStatusById: {} }),
  setSelectedMeetingId: (id) => set({ selectedMeetingId: toSelectedId(id) }),
  clearMeetingsState: () => set({ selectedMeetingId: null }),
}));
