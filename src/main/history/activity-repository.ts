import {
  ACTIVITY_KINDS,
  type ActivityKind,
  type ActivityResult,
  type HistoryListParams,
} from "../../shared/history/history-records.ts";
import type { HistoryStore } from "./history-store.ts";

interface ActivityRepository {
  list(kind: ActivityKind, params: HistoryListParams): ActivityResult;
  get(kind: ActivityKind, id: unknown): ActivityResult;
  delete(kind: ActivityKind, id: unknown): ActivityResult;
  clear(kind: ActivityKind): ActivityResult;
}

/** One way to list, read and delete both kinds of history. */
export function createActivityRepository(store: HistoryStore): ActivityRepository {
  return {
    list: (kind, params) =>
      isMeetings(kind)
        ? { kind, ...store.listMeetingEntries(params), draft: store.getLatestMeetingDraft() }
        : { kind, ...store.listEntries(params) },
    get: (kind, id) =>
      isMeetings(kind)
        ? { kind, item: store.getMeetingEntryById(id) }
        : { kind, item: store.getEntryById(id) },
    delete: (kind, id) => ({
      kind,
      success: true,
      deleted: isMeetings(kind) ? store.deleteMeetingEntryById(id) : store.deleteEntryById(id),
    }),
    clear: (kind) => ({
      kind,
      success: true,
      deleted: isMeetings(kind) ? store.clearAllMeetingEntries() : store.clearAllEntries(),
    }),
  };
}

function isActivityKind(value: unknown): value is ActivityKind {
  return ACTIVITY_KINDS.some((kind) => kind === value);
}

function isMeetings(kind: ActivityKind): kind is "meetings" {
  if (!isActivityKind(kind)) throw new Error("Unknown activity kind.");
  return kind === "meetings";
}
