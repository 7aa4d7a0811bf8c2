import type { HistoryEntryPayload } from "../../shared/history/history-entry-payload.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { resolveHistoryStore } from "./resolve-history-store.ts";

/** Remembers a finished request, without the sound or the picture if its user wants none kept. */
export function insertHistoryEntry(
  ctx: Pick<IpcHandlerContext, "getConfig" | "getHistoryStore" | "getHistoryStoreError">,
  entry: HistoryEntryPayload,
): number {
  const { persistAudio, persistScreenshots } = ctx.getConfig().app.privacy;
  return resolveHistoryStore(ctx).insertEntry({
    ...entry,
    audio: persistAudio === false ? null : entry.audio,
    screenshot: persistScreenshots === false ? null : entry.screenshot,
  });
}
