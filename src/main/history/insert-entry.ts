import {
  buildHistoryEntryPayload,
  type HistoryEntryInput,
} from "../../shared/history/history-entry-payload.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { resolveHistoryStore } from "./resolve-history-store.ts";

/** Remembers a finished request, without the sound or the picture if its user wants none kept. */
export function insertHistoryEntry(
  ctx: Pick<IpcHandlerContext, "getConfig" | "getHistoryStore" | "getHistoryStoreError">,
  input: HistoryEntryInput,
): number {
  const entry = buildHistoryEntryPayload(input);
  const { persistAudio, persistScreenshots } = ctx.getConfig().app.privacy;
  if (persistAudio === false) entry.audio = null;
  if (persistScreenshots === false) entry.screenshot = null;
  return resolveHistoryStore(ctx).insertEntry(entry);
}
