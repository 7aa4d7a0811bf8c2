import type { UseQueryResult } from "@tanstack/react-query";
import { useEffect, useRef, useState } from "react";
import type { HistoryPage } from "../../../src/shared/history/history-records.ts";
import { type HistoryUiStore, useHistoryUiStore } from "../state/history-ui-store.ts";
import { reportDictationErrorToEngine } from "../state/voice-commands.ts";
import { formatHistoryActionError } from "./history-item.ts";

export const HISTORY_PAGE_SIZE = 20;

export interface HistoryPanelProps {
  /** Whether the user sees the panel and may use it. */
  isActive: boolean;
  historyRefreshNonce: number;
  historyRefreshAutoSelectLatest: boolean;
  historyClearNonce: number;
}

/** What requests and meetings each do their own way. `Item` is what both list and entry know. */
export interface HistoryCollection<Item extends { id: number }> {
  usePage: (
    pageSize: number,
    page: number,
    options: { enabled: boolean },
  ) => UseQueryResult<HistoryPage<Item>>;
  useEntry: (id: number | null) => UseQueryResult<Item | null>;
  readSelectedId: (store: HistoryUiStore) => number | null;
  select: (id: number | null) => void;
  /** Has the list read anew; settles when it is there. */
  refresh: () => Promise<unknown>;
  deleteEntry: (id: number) => Promise<unknown>;
  clear: () => Promise<unknown>;
  forgetState: () => void;
  clearedMessage: string;
}

interface PanelMessage {
  text: string;
  isError: boolean;
}

/** The question before something is deleted. It keeps its words while the dialog fades. */
export interface DeletionQuestion {
  kind: "delete" | "clear";
  id: number;
  isAsked: boolean;
}

/** Runs on a new number, if the panel shows at that moment; otherwise the number counts as old. */
function useSignal(nonce: number, seenAtFirst: number, isActive: boolean, act: () => void): void {
  const seen = useRef(seenAtFirst);
  useEffect(() => {
    if (nonce === seen.current) return;
    seen.current = nonce;
    if (isActive) act();
  });
}

/** Paging, selection and deletion, and what the toolbar asks for: the same for both lists. */
export function useHistoryPanel<Item extends { id: number }>(
  {
    isActive,
    historyRefreshNonce,
    historyRefreshAutoSelectLatest,
    historyClearNonce,
  }: HistoryPanelProps,
  collection: HistoryCollection<Item>,
) {
  const [page, setPage] = useState(0);
  const [message, setMessage] = useState<PanelMessage | null>(null);
  const [question, setQuestion] = useState<DeletionQuestion>({
    kind: "clear",
    id: 0,
    isAsked: false,
  });
  const [isListOpen, setListOpen] = useState(false);
  const frame = useRef<HTMLElement>(null);
  const scroller = useRef<HTMLDivElement>(null);
  /** Since when the newest entry is wanted. An answer from before doesn't hold it yet. */
  const latestWantedSinceMs = useRef(Number.POSITIVE_INFINITY);
  const selectedOnPage = useRef(0);

  const selectedId = useHistoryUiStore(collection.readSelectedId);
  const list = collection.usePage(HISTORY_PAGE_SIZE, page, { enabled: isActive });
  // Out of sight, an entry needs no memory for its recording.
  const entry = collection.useEntry(isActive ? selectedId : null);
  const { items = [], total = 0 } = list.data ?? {};
  const { dataUpdatedAt } = list;
  const isAnswered = isActive && list.data !== undefined && !list.isFetching;

  // biome-ignore lint/correctness/useExhaustiveDependencies: each answer counts, an equal one too
  useEffect(() => {
    if (!isAnswered) return;
    const wantsLatest = dataUpdatedAt >= latestWantedSinceMs.current;
    if (wantsLatest) latestWantedSinceMs.current = Number.POSITIVE_INFINITY;
    const isTurned = selectedOnPage.current !== page;
    selectedOnPage.current = page;
    // A retry moves an entry to the top of the first page. Whoever waited for it still looks at it.
    const isKept = selectedId !== null && !isTurned;
    if (!wantsLatest && (isKept || items.some(({ id }) => id === selectedId))) return;
    const first = items[0]?.id ?? null;
    if (first === selectedId) return;
    collection.select(first);
    reportDictationErrorToEngine("");
    scroller.current?.scrollTo({ top: 0 });
  }, [isAnswered, dataUpdatedAt, selectedId]);

  const refresh = (selectsLatest = false) => {
    if (selectsLatest) latestWantedSinceMs.current = Date.now();
    setMessage(null);
    setPage(0);
    scroller.current?.scrollTo({ top: 0 });
    collection.refresh();
  };
  useSignal(historyRefreshNonce, 0, isActive, () => refresh(historyRefreshAutoSelectLatest));

  // A panel that is built anew after a sign-in must not repeat the question of last time.
  useSignal(historyClearNonce, historyClearNonce, isActive, () =>
    setQuestion({ kind: "clear", id: 0, isAsked: true }),
  );

  const fail = (action: string, error: unknown) =>
    setMessage({ text: formatHistoryActionError(action, error), isError: true });

  const deleteEntry = async (id: number) => {
    try {
      await collection.deleteEntry(id);
      if (items.length === 1) setPage(Math.max(0, page - 1));
      await collection.refresh();
      if (collection.readSelectedId(useHistoryUiStore.getState()) === id) collection.select(null);
      // What had the focus is gone.
      frame.current?.focus();
    } catch (error) {
      fail("Delete failed", error);
    }
  };

  const clear = async () => {
    // Seen only where the disk is slow.
    setMessage({ text: "Clearing history…", isError: false });
    try {
      await collection.clear();
      setPage(0);
      await collection.refresh();
      collection.forgetState();
      setMessage({ text: collection.clearedMessage, isError: false });
    } catch (error) {
      fail("clear", error);
    }
  };

  const loadError = list.error ?? entry.error;
  const loadFailure: PanelMessage | null = loadError && {
    text: formatHistoryActionError("load", loadError),
    isError: true,
  };
  return {
    items,
    total,
    page,
    pageCount: Math.max(1, Math.ceil(total / HISTORY_PAGE_SIZE)),
    turnPage: setPage,
    isLoading: list.isPending,
    selectedId,
    /** Undefined while it loads, null when it is gone. The list's own words are there at once. */
    shownItem: entry.data === undefined ? items.find(({ id }) => id === selectedId) : entry.data,
    message: message ?? loadFailure,
    question,
    isListOpen,
    setListOpen,
    frame,
    scroller,
    refresh,
    choose(id: number) {
      latestWantedSinceMs.current = Number.POSITIVE_INFINITY;
      setMessage(null);
      setListOpen(false);
      collection.select(id);
    },
    askToDelete: (id: number) => setQuestion({ kind: "delete", id, isAsked: true }),
    closeQuestion: () => setQuestion({ ...question, isAsked: false }),
    confirm: () => (question.kind === "clear" ? clear() : deleteEntry(question.id)),
  };
}

export type HistoryPanelState<Item extends { id: number }> = ReturnType<
  typeof useHistoryPanel<Item>
>;
