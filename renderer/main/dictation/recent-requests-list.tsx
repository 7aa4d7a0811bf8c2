import { MicOff } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import {
  emitHistoryRequestsUpdated,
  subscribeHistoryRequestsUpdated,
} from "../../../src/shared/history/history-notices.ts";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import { AlertDialogAction } from "../../ui/alert-dialog.tsx";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { ConfirmDialog } from "../../ui/confirm-dialog.tsx";
import { InlineStatusAlert } from "../../ui/inline-status-alert.tsx";
import { downloadRequestAudio } from "../history/download-request-audio.ts";
import { HistoryEmptyState } from "../history/history-empty-state.tsx";
import { formatHistoryActionError } from "../history/history-item.ts";
import {
  deleteHistoryEntryOrThrow,
  invalidateRequestHistoryQueries,
  useRequestHistoryPage,
} from "../history/history-queries.ts";
import { retryHistoryRequest } from "../history/retry-history-request.ts";
import { useHistoryUiStore } from "../state/history-ui-store.ts";
import { handleSelectTab } from "../state/main-view-navigation.ts";
import { mainViewStore } from "../state/main-view-store.ts";
import { readPageStorage, writePageStorage } from "../state/page-storage.ts";
import { useShortcuts } from "../state/use-shortcuts.ts";
import { useToday } from "../state/use-today.ts";
import { DictationStartGuide } from "./dictation-start-guide.tsx";
import { RecentRequestCard } from "./recent-request-card.tsx";
import { RECENT_REQUEST_COUNT } from "./recent-request-count.ts";

const GUIDE_KEY = "tovrin.dictationStartGuide.completed";

const { setRetryStatus } = useHistoryUiStore.getState();

async function deleteRequest(id: number): Promise<void> {
  try {
    await deleteHistoryEntryOrThrow(id);
    await invalidateRequestHistoryQueries();
  } catch (error) {
    setRetryStatus(id, formatHistoryActionError("Delete failed", error), true);
  }
}

const isSuccessfulDictation = ({ mode, status, finalText }: HistoryListItem) =>
  (mode === "dictation" || mode === "transcription") && status !== "error" && !!finalText?.trim();

/** Shows until the first dictation that worked, and never again. */
function useStartGuide(items: readonly HistoryListItem[]): boolean {
  const [isCompleted, setIsCompleted] = useState(() => readPageStorage(GUIDE_KEY) === "true");
  const hasSucceeded = items.some(isSuccessfulDictation);
  useEffect(() => {
    if (isCompleted || !hasSucceeded) return;
    setIsCompleted(true);
    writePageStorage(GUIDE_KEY, "true");
  }, [isCompleted, hasSucceeded]);
  return !isCompleted && !hasSucceeded;
}

function Placeholders() {
  return (
    <div aria-hidden className="fade-in-0 grid animate-in gap-3 fill-mode-both delay-150">
      <div className="h-28 rounded-xl bg-muted" />
      <div className="h-20 rounded-xl bg-muted" />
      <div className="h-20 rounded-xl bg-muted" />
    </div>
  );
}

export default function RecentRequestsList() {
  const { data, error, isPending, refetch } = useRequestHistoryPage(RECENT_REQUEST_COUNT, 0);
  const isRead = !isPending && !error;
  const items = (isRead && data?.items) || [];
  const isGuideShown = useStartGuide(items);
  const shortcuts = useShortcuts();
  const isHistoryLocked = mainViewStore((view) => view.tabLocks.history);
  const retryStatusById = useHistoryUiStore((store) => store.retryStatusById);
  /** The id stays while the dialog that names it fades. */
  const [deletion, setDeletion] = useState({ id: 0, isAsking: false });
  const section = useRef<HTMLElement>(null);
  useToday();

  useEffect(() => subscribeHistoryRequestsUpdated(invalidateRequestHistoryQueries), []);

  /** What had the focus is gone. */
  const focusList = () => section.current?.focus({ preventScroll: true });
  const confirmDelete = async () => {
    await deleteRequest(deletion.id);
    focusList();
  };
  const readAgain = async () => {
    if (!(await refetch()).isSuccess) return;
    focusList();
    // The statistics are counted from the same file.
    emitHistoryRequestsUpdated();
  };
  return (
    <section ref={section} tabIndex={-1} aria-labelledby="recent-requests" className="outline-none">
      <h2 id="recent-requests" className="sr-only">
        Recent requests
      </h2>
      {isPending && <Placeholders />}
      {error && (
        <div className="grid justify-items-center gap-4">
          <InlineStatusAlert isError message={formatHistoryActionError("load", error)} />
          <Button variant="outline" onClick={readAgain}>
            Retry
          </Button>
        </div>
      )}
      {isRead && isGuideShown && (
        <DictationStartGuide shortcut={shortcuts?.baseAssistantHotkey ?? ""} />
      )}
      {isRead && !isGuideShown && items.length === 0 && (
        <HistoryEmptyState
          icon={MicOff}
          title="No recent requests yet"
          description="Your latest dictation and transcription runs will appear here once you start recording."
        />
      )}
      <ul className={classNames("grid [&>li+li+li]:border-t", isGuideShown && "mt-4")}>
        {items.map((item, index) => (
          <RecentRequestCard
            key={item.id}
            item={item}
            latest={index === 0}
            retryStatus={retryStatusById[item.id]}
            onRetry={(mayLeaveComputer) =>
              retryHistoryRequest(item.id, "Retry in progress...", mayLeaveComputer)
            }
            onDownloadAudio={() => downloadRequestAudio(item.id)}
            onDelete={() => setDeletion({ id: item.id, isAsking: true })}
          />
        ))}
      </ul>
      {items.length > 1 && (
        <Button
          variant="ghost"
          size="sm"
          className="mt-2 ml-2"
          disabled={isHistoryLocked}
          onClick={() => {
            mainViewStore.getState().setActiveHistoryTab("requests");
            handleSelectTab("history");
          }}
        >
          {(data?.total ?? 0) > RECENT_REQUEST_COUNT ? "More in history" : "Open history"}
        </Button>
      )}
      <ConfirmDialog
        open={deletion.isAsking}
        title="Delete history entry?"
        description={`This will permanently remove request #${deletion.id} from local history.`}
        action={
          <AlertDialogAction variant="destructive" onClick={confirmDelete}>
            Delete entry
          </AlertDialogAction>
        }
        onClose={() => setDeletion({ ...deletion, isAsking: false })}
      />
    </section>
  );
}
