import { errorMessage } from "../../shared/errors/error-message.ts";
import { HistoryStore } from "./history-store.ts";
import { isUnreadable } from "./unreadable-history.ts";

/** A database that can't be opened stops nothing: its requests answer with the error. */
export interface OpenedHistory {
  /** Null while it can't be opened. Each look tries again: what was in the way may be gone. */
  readonly store: HistoryStore | null;
  readonly error: string | null;
  close(): void;
}

/** `onStartedAnew` is told when what was kept until now can't be read any more. */
export function openHistory(file: string, onStartedAnew = () => {}): OpenedHistory {
  // During the start there is no window yet that could tell it.
  const store = new HistoryStore(file, () => setImmediate(onStartedAnew));
  let error: string | null = null;
  let isClosed = false;

  function open(): void {
    try {
      openOrBeginAnew(store);
      error = null;
    } catch (failure) {
      const reason = errorMessage(failure);
      if (reason !== error) console.error("History store initialization failed:", reason);
      error = reason;
    }
  }

  open();
  return {
    get store() {
      if (!isClosed) open();
      return error === null ? store : null;
    },
    get error() {
      return error;
    },
    close() {
      isClosed = true;
      store.close();
    },
  };
}

function openOrBeginAnew(store: HistoryStore): void {
  try {
    store.init();
  } catch (error) {
    if (!isUnreadable(error)) throw error;
    store.beginAnew();
  }
}
