/*
 * Fits requests into the history panel. `REQUESTS` hands `useHistoryPanel` the hooks and actions
 * for this kind of entry, while `TEXTS` and `describeRow` give the layout its words and rows. The
 * component joins the two and fills the detail side with `RequestDetail`, whose delete button
 * leads back to the panel's question.
 */
import { History } from "lucide-react";
import { useHistoryUiStore } from "../state/history-ui-store.ts";
import { queryClient } from "../state/query-client.ts";
import { formatContextualDateTime } from "./date-labels.ts";
import { HistoryModeBadge, HistoryStatusBadge } from "./history-badges.tsx";
import { getHistoryItemPreview } from "./history-item.ts";
import { HistoryPanelLayout, type HistoryPanelTexts } from "./history-panel-layout.tsx";
import {
  clearRequestHistoryOrThrow,
  deleteHistoryEntryOrThrow,
  HISTORY_KEYS,
  useRequestHistoryEntry,
  useRequestHistoryPage,
} from "./history-queries.ts";
import { RequestDetail, type ShownRequest } from "./request-detail.tsx";
import {
  type HistoryCollection,
  type HistoryPanelProps,
  useHistoryPanel,
} from "./use-history-panel.ts";

/**
 * Read once when the module loads, outside any component. This holds as long as the store doesn't
 * replace its actions.
 */
const { setSelectedRequestId, clearRequestsState } = useHistoryUiStore.getState();

/**
 * `usePage` and `useEntry` are hooks, so they must be the same functions on each render. A
 * constant outside the component sees to that.
 */
const REQUESTS: HistoryCollection<ShownRequest> = {
  usePage: useRequestHistoryPage,
  useEntry: useRequestHistoryEntry,
  readSelectedId: (store) => store.selectedRequestId,
  select: setSelectedRequestId,
  // Marks the pages of the list only. An opened entry has a key of its own and isn't read again by
  // this.
  refresh: () => queryClient.invalidateQueries({ queryKey: HISTORY_KEYS.requestPages }),
  deleteEntry: deleteHistoryEntryOrThrow,
  clear: clearRequestHistoryOrThrow,
  forgetState: clearRequestsState,
  clearedMessage: "History cleared.",
};

const TEXTS: HistoryPanelTexts = {
  icon: History,
  name: "Requests",
  count: ["entry", "entries"],
  empty: {
    title: "No history entries yet",
    description:
      "Completed request runs will be saved here so you can review transcripts, audio, and retries.",
  },
  nothingSelected: {
    title: "Select a history item",
    description:
      "Choose a request on the left to inspect the final text, transcript, timing trace, and stored media.",
  },
  loadingEntry: "Loading entry...",
  missingEntry: "History entry not found.",
  sheet: {
    title: "Request history list",
    description: "Choose a request to view its details.",
  },
  questions: {
    delete: {
      title: "Delete history entry?",
      describe: (id) => `This will permanently remove request #${id} from local history.`,
      action: "Delete entry",
    },
    clear: {
      title: "Clear request history?",
      describe: () =>
        "This will permanently remove all local request history entries, including stored audio and screenshots.",
      action: "Clear history",
    },
  },
};

/**
 * Only a failed request gets a status badge; for any other status the mode stands alone.
 */
const describeRow = (item: ShownRequest) => ({
  timestamp: formatContextualDateTime(item.startedAt),
  badges: (
    <>
      {item.status === "error" && <HistoryStatusBadge status={item.status} />}
      <HistoryModeBadge mode={item.mode} />
    </>
  ),
  preview: getHistoryItemPreview(item),
});

export default function HistoryRequestsPanel(props: HistoryPanelProps) {
  // Deleting goes by the id of the item on screen, not by the selection in the store.
  const panel = useHistoryPanel(props, REQUESTS);
  return (
    <HistoryPanelLayout panel={panel} texts={TEXTS} describeRow={describeRow}>
      {(item) => <RequestDetail item={item} onDelete={() => panel.askToDelete(item.id)} />}
    </HistoryPanelLayout>
  );
}
