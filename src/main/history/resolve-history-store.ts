import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { HistoryStore } from "./history-store.ts";

/** The open database, or an error that says why there is none. */
export function resolveHistoryStore(
  ctx: Pick<IpcHandlerContext, "getHistoryStore" | "getHistoryStoreError">,
): HistoryStore {
  const store = ctx.getHistoryStore();
  if (store) return store;
  throw new Error(
    ctx.getHistoryStoreError() || "The history store is unavailable. See the application's log.",
  );
}
