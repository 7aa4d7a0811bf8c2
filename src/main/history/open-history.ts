import { errorMessage } from "../../shared/errors/error-message.ts";
import { HistoryStore } from "./history-store.ts";
import { setHistoryAside } from "./unreadable-history.ts";

/** A database that can't be opened stops nothing: its requests answer with the error. */
export type OpenedHistory = {
  store: HistoryStore | null;
  error: string | null;
  /** What was kept until now can't be read any more. */
  hasStartedAnew: boolean;
};

/** SQLite's codes for a damaged file, and for one that is no database. */
const UNREADABLE_CODES: readonly unknown[] = [11, 26];

export function openHistory(file: string): OpenedHistory {
  const store = new HistoryStore(file);
  try {
    return { store, error: null, hasStartedAnew: initialize(store, file) };
  } catch (error) {
    console.error("History store initialization failed:", errorMessage(error));
    return { store: null, error: errorMessage(error), hasStartedAnew: false };
  }
}

/**
 * A damaged file would keep every later dictation out of the history, so a new one takes its place.
 * Answers whether that was necessary.
 */
function initialize(store: HistoryStore, file: string): boolean {
  try {
    store.init();
    return false;
  } catch (error) {
    if (!UNREADABLE_CODES.includes((error as { errcode?: unknown }).errcode)) throw error;
    console.error("The history is damaged and begins anew:", errorMessage(error));
    setHistoryAside(file);
    store.init();
    return true;
  }
}
