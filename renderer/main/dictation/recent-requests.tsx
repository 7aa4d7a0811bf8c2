import { QueryClient, QueryClientProvider, useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import {
  formatUserFacingErrorText,
  getUserFacingError,
} from "../../../src/shared/errors/user-facing-error.ts";
import { formatContextualDateTime } from "../../../src/shared/history/date-labels.ts";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { CopyButton } from "../../ui/copy-button.tsx";
import { InlineStatusAlert } from "../../ui/inline-status-alert.tsx";
import { useDictationSnapshotStore } from "../state/dictation-snapshot-store.ts";

const REQUEST_COUNT = 10;
const REQUESTS_KEY = ["history", "requests"];
/** More never shows in two lines, and a long dictation holds tens of thousands. */
const PREVIEW_LENGTH = 400;

const queryClient = new QueryClient({
  defaultOptions: { queries: { staleTime: 5_000, refetchOnWindowFocus: false } },
});

async function fetchRecentRequests(): Promise<HistoryListItem[]> {
  const { items, error } = await bridge().listHistory({ limit: REQUEST_COUNT });
  if (error) throw new Error(error);
  return items;
}

const MODE_LABELS = {
  transcription: "Transcription",
  dictation: "Dictation",
  copilot: "Copilot",
  "copilot-chat": "Copilot",
};

function RecentRequest({ item }: { item: HistoryListItem }) {
  const { finalText, errorMessage, startedAt, mode } = item;
  const failure = errorMessage
    ? getUserFacingError(errorMessage, { operation: "history request" }).title
    : "No words";
  return (
    <li className="group flex items-center gap-2 py-3 pr-2 pl-4">
      <div className="min-w-0 flex-1">
        {finalText ? (
          <p className="line-clamp-2 text-sm leading-relaxed [overflow-wrap:anywhere]">
            {finalText.slice(0, PREVIEW_LENGTH)}
          </p>
        ) : (
          <p className="text-muted-foreground text-sm leading-relaxed">Not written: {failure}</p>
        )}
        <p className="mt-0.5 text-muted-foreground text-xs">
          {formatContextualDateTime(startedAt)} · {MODE_LABELS[mode]}
        </p>
      </div>
      {finalText && (
        <span className="opacity-0 focus-within:opacity-100 group-hover:opacity-100">
          <CopyButton text={finalText} />
        </span>
      )}
    </li>
  );
}

function RecentRequestList() {
  const { data, error } = useQuery({ queryKey: REQUESTS_KEY, queryFn: fetchRecentRequests });

  useEffect(
    () =>
      useDictationSnapshotStore.subscribe(({ dictationSnapshot }, previous) => {
        const { lastRequestId } = dictationSnapshot;
        if (!lastRequestId || lastRequestId === previous.dictationSnapshot.lastRequestId) return;
        queryClient.invalidateQueries({ queryKey: REQUESTS_KEY });
      }),
    [],
  );

  // The newest text stands above the list already.
  const shownRequestId = useDictationSnapshotStore(({ dictationSnapshot }) =>
    dictationSnapshot.copyDisabled ? null : dictationSnapshot.lastRequestId,
  );

  if (error) {
    return <InlineStatusAlert isError message={formatUserFacingErrorText(error, "history")} />;
  }
  if (!data) return null;
  const items = data.filter(({ requestId }) => requestId !== shownRequestId);
  if (data.length === 0) {
    return (
      <p className="rounded-xl border border-dashed px-4 py-10 text-center text-muted-foreground text-sm">
        What you dictate will appear here.
      </p>
    );
  }
  if (items.length === 0) return null;
  return (
    <section aria-labelledby="recent-requests">
      <h2 id="recent-requests" className="mb-2 px-1 font-medium text-muted-foreground text-xs">
        Recent
      </h2>
      <ul className="divide-y rounded-xl border bg-card">
        {items.map((item) => (
          <RecentRequest key={item.id} item={item} />
        ))}
      </ul>
    </section>
  );
}

export default function RecentRequests() {
  return (
    <QueryClientProvider client={queryClient}>
      <RecentRequestList />
    </QueryClientProvider>
  );
}
