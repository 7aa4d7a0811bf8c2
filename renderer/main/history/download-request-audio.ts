import { useHistoryUiStore } from "../state/history-ui-store.ts";
import { downloadHistoryAudio } from "./download-history-audio.ts";
import { formatHistoryActionError } from "./history-item.ts";
import { loadRequestHistoryEntry } from "./history-queries.ts";

/** Saves a stored request's recording; the request's line tells why it could not. */
export async function downloadRequestAudio(id: number): Promise<void> {
  try {
    downloadHistoryAudio(await loadRequestHistoryEntry(id));
  } catch (error) {
    const message = formatHistoryActionError("Download failed", error);
    useHistoryUiStore.getState().setRetryStatus(id, message, true);
  }
}
