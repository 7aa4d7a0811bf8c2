/*
 * Keeps which request's feedback dialog is open, with drafts and submitted notes in two records
 * keyed by request id. Closing and submitting both clear the active item but leave the draft, so
 * opening the request again shows the earlier text.
 */
import { create } from "zustand";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";

interface SubmittedFeedback {
  note: string;
  submittedAt: string;
}

interface RequestFeedbackStore {
  /** The request whose dialog is open. */
  activeItem: HistoryListItem | null;
  draftById: Readonly<Record<number, string>>;
  submittedById: Readonly<Record<number, SubmittedFeedback>>;
  openForItem(item: HistoryListItem): void;
  close(): void;
  setDraft(id: number, text: string): void;
  submitActive(): void;
}

/** The notes stay in this page: they are written nowhere and sent to nobody. */
export const useRequestFeedbackStore = create<RequestFeedbackStore>((set, get) => ({
  activeItem: null,
  draftById: {},
  submittedById: {},
  openForItem(item) {
    // An id of zero or below is ignored, and whatever was open stays open.
    if (item.id > 0) set({ activeItem: item });
  },
  close: () => set({ activeItem: null }),
  setDraft: (id, text) => set(({ draftById }) => ({ draftById: { ...draftById, [id]: text } })),
  submitActive() {
    const { activeItem, draftById, submittedById } = get();
    if (!activeItem) return;
    // A missing or blank draft is filed as an empty note. Submitting again for the same id
    // replaces the earlier note and its time.
    const note = draftById[activeItem.id]?.trim() ?? "";
    const submittedAt = new Date().toISOString();
    set({
      activeItem: null,
      submittedById: { ...submittedById, [activeItem.id]: { note, submittedAt } },
    });
  },
}));
