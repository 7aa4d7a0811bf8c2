/*
 * Reads and deletes stored requests and meetings over the page bridge. An answer that carries an
 * `error` becomes a thrown exception, which is how react-query learns that a load has failed. The
 * hooks cache what they read under the keys in `HISTORY_KEYS`, and invalidation works by the
 * shorter keys there, which are prefixes of the longer ones. Deletions don't go through the cache:
 * they check the answer, then send a notice and invalidate nothing themselves.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { emitHistoryRequestsUpdated } from "../../../src/shared/history/history-notices.ts";
import type {
  HistoryDeleteResult,
  HistoryEntryDetail,
  HistoryListItem,
  HistoryPage,
  MeetingDetail,
  MeetingDraft,
  MeetingListItem,
} from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { queryClient } from "../state/query-client.ts";
import { reportDeletedMeetings } from "../state/voice-commands.ts";

interface QueryOptions {
  enabled?: boolean;
}

// "request" is no prefix of "requests": pages and entries go stale apart.
export const HISTORY_KEYS = {
  requestPages: ["history", "requests"],
  // The page size is part of the key, so page 1 of 25 and page 1 of 50 are cached apart.
  // Invalidating `requestPages` reaches both.
  requestPage: (pageSize: number, page: number) => ["history", "requests", pageSize, page],
  requestEntries: ["history", "request"],
  requestEntry: (id: number) => ["history", "request", id],
  meetingPages: ["history", "meetings"],
  meetingPage: (pageSize: number, page: number) => ["history", "meetings", pageSize, page],
  meetingEntries: ["history", "meeting"],
  meetingEntry: (id: number) => ["history", "meeting", id],
  meetingDraft: ["history", "meeting-draft"],
} as const;

/**
 * An answer without `error`, or with an empty one, passes.
 */
function refuse({ error }: { error?: string }): void {
  if (error) throw new Error(error);
}

/**
 * A total of 0 or none at all gives way to the number of items at hand: 3 items with total 0 count
 * as 3, while an empty page stays at 0.
 */
function readPage<Item>(answer: HistoryPage<Item> & { error?: string }): HistoryPage<Item> {
  refuse(answer);
  return { items: answer.items, total: answer.total || answer.items.length };
}

async function fetchRequestHistoryPage(
  pageSize: number,
  page: number,
): Promise<HistoryPage<HistoryListItem>> {
  // Pages count from 0: page 2 at 25 a page skips 50 entries.
  return readPage(await bridge().listHistory({ limit: pageSize, offset: page * pageSize }));
}

async function fetchMeetingHistoryPage(
  pageSize: number,
  page: number,
): Promise<HistoryPage<MeetingListItem>> {
  return readPage(await bridge().listMeetings({ limit: pageSize, offset: page * pageSize }));
}

/**
 * An entry that doesn't exist is a successful answer of `null`, not an error, so the hook below
 * caches it as data.
 */
async function fetchRequestHistoryEntry(id: number): Promise<HistoryEntryDetail | null> {
  const answer = await bridge().getHistoryEntry(id);
  refuse(answer);
  return answer.item;
}

/** For an action on a request: without the request there is none. */
export async function loadRequestHistoryEntry(id: number): Promise<HistoryEntryDetail> {
  const entry = await fetchRequestHistoryEntry(id);
  if (!entry) throw new Error("History entry not found.");
  return entry;
}

async function fetchMeetingHistoryEntry(id: number): Promise<MeetingDetail | null> {
  const answer = await bridge().getMeetingEntry(id);
  refuse(answer);
  return answer.item;
}

/** The page before stays on screen while another one loads. */
export function useRequestHistoryPage(
  pageSize: number,
  page: number,
  { enabled = true }: QueryOptions = {},
) {
  return useQuery({
    queryKey: HISTORY_KEYS.requestPage(pageSize, page),
    queryFn: () => fetchRequestHistoryPage(pageSize, page),
    placeholderData: keepPreviousData,
    enabled,
  });
}

export function useMeetingHistoryPage(
  pageSize: number,
  page: number,
  { enabled = true }: QueryOptions = {},
) {
  return useQuery({
    queryKey: HISTORY_KEYS.meetingPage(pageSize, page),
    queryFn: () => fetchMeetingHistoryPage(pageSize, page),
    placeholderData: keepPreviousData,
    enabled,
  });
}

/** An entry brings its recording along, up to 32 MB: it is forgotten as soon as nobody shows it. */
const ENTRY_LIFE_MS = 0;

/**
 * Without a selection the id becomes 0, for which the query stays disabled and the bridge isn't
 * asked. Real ids must therefore start at 1.
 */
export function useRequestHistoryEntry(id: number | null) {
  const entryId = id ?? 0;
  return useQuery({
    queryKey: HISTORY_KEYS.requestEntry(entryId),
    queryFn: () => fetchRequestHistoryEntry(entryId),
    gcTime: ENTRY_LIFE_MS,
    enabled: entryId > 0,
  });
}

export function useMeetingHistoryEntry(id: number | null) {
  const entryId = id ?? 0;
  return useQuery({
    queryKey: HISTORY_KEYS.meetingEntry(entryId),
    queryFn: () => fetchMeetingHistoryEntry(entryId),
    gcTime: ENTRY_LIFE_MS,
    enabled: entryId > 0,
  });
}

/** Everything that shows stored requests reads them anew. */
export async function invalidateRequestHistoryQueries(): Promise<void> {
  // Queries in use are fetched again and awaited; the others are only marked stale and load at
  // their next use.
  await Promise.all([
    queryClient.invalidateQueries({ queryKey: HISTORY_KEYS.requestPages }),
    queryClient.invalidateQueries({ queryKey: HISTORY_KEYS.requestEntries }),
  ]);
}

/** The draft of a meeting that was never saved, or is still running. */
export async function fetchMeetingDraft(): Promise<MeetingDraft | null> {
  // The draft comes along with the list of meetings. The listed meetings themselves are ignored,
  // hence the limit of 1.
  const answer = await bridge().activityOperation({
    operation: "list",
    kind: "meetings",
    limit: 1,
    offset: 0,
  });
  if ("error" in answer) throw new Error(answer.error);
  // An answer without a draft must become `null`, because react-query takes `undefined` for a
  // failed load.
  return "draft" in answer ? answer.draft : null;
}

/** The statistics count what is left. A single entry that was already gone counts as a failure. */
function finishDeletion(
  answer: HistoryDeleteResult,
  { least, tell }: { least: number; tell: () => void },
): HistoryDeleteResult {
  // With `least` 1, an answer of 0 deleted is a failure; with `least` 0 it is fine, as when an
  // empty history is cleared.
  if (!answer.success || answer.deleted < least) {
    throw new Error((!answer.success && answer.error) || "Failed to delete history entry.");
  }
  // Must come after the check, or listeners would hear of a deletion that didn't happen.
  tell();
  return answer;
}

const ONE_REQUEST = { least: 1, tell: emitHistoryRequestsUpdated };
const ONE_MEETING = { least: 1, tell: reportDeletedMeetings };

export const deleteHistoryEntryOrThrow = async (id: number) =>
  finishDeletion(await bridge().deleteHistoryEntry(id), ONE_REQUEST);

export const deleteMeetingEntryOrThrow = async (id: number) =>
  finishDeletion(await bridge().deleteMeetingEntry(id), ONE_MEETING);

/**
 * `least: 0` has to follow the spread, which would otherwise put the 1 back and make clearing an
 * empty history fail.
 */
export const clearRequestHistoryOrThrow = async () =>
  finishDeletion(await bridge().clearHistory(), { ...ONE_REQUEST, least: 0 });

export const clearMeetingHistoryOrThrow = async () =>
  finishDeletion(await bridge().clearMeetingEntries(), { ...ONE_MEETING, least: 0 });
