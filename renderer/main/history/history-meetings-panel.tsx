import { Users } from "lucide-react";
import { useEffect } from "react";
import { useHistoryUiStore } from "../state/history-ui-store.ts";
import { queryClient } from "../state/query-client.ts";
import { reportDictationErrorToEngine } from "../state/voice-commands.ts";
import { formatContextualDateTime } from "./date-labels.ts";
import { HistoryModeBadge } from "./history-badges.tsx";
import { HistoryPanelLayout, type HistoryPanelTexts } from "./history-panel-layout.tsx";
import {
  clearMeetingHistoryOrThrow,
  deleteMeetingEntryOrThrow,
  HISTORY_KEYS,
  useMeetingHistoryEntry,
  useMeetingHistoryPage,
} from "./history-queries.ts";
import { MeetingDetailView, type ShownMeeting } from "./meeting-detail.tsx";
import {
  type HistoryCollection,
  type HistoryPanelProps,
  useHistoryPanel,
} from "./use-history-panel.ts";

const PREVIEW_LENGTH = 140;

const { setSelectedMeetingId, clearMeetingsState } = useHistoryUiStore.getState();

const MEETINGS: HistoryCollection<ShownMeeting> = {
  usePage: useMeetingHistoryPage,
  useEntry: useMeetingHistoryEntry,
  readSelectedId: (store) => store.selectedMeetingId,
  select: setSelectedMeetingId,
  // A meeting that has just been saved took its draft along.
  refresh: () =>
    Promise.all([
      queryClient.invalidateQueries({ queryKey: HISTORY_KEYS.meetingPages }),
      queryClient.invalidateQueries({ queryKey: HISTORY_KEYS.meetingDraft }),
    ]),
  deleteEntry: deleteMeetingEntryOrThrow,
  clear: clearMeetingHistoryOrThrow,
  forgetState: clearMeetingsState,
  clearedMessage: "Meeting history cleared.",
};

const TEXTS: HistoryPanelTexts = {
  icon: Users,
  name: "Meetings",
  count: ["meeting", "meetings"],
  empty: {
    title: "No past meetings yet",
    description:
      "Saved meeting transcripts and speaker-separated notes will appear here after your first recording.",
  },
  nothingSelected: {
    title: "Select a meeting",
    description:
      "Pick a saved meeting to review transcript segments, speaker names, and diagnostics.",
  },
  loadingEntry: "Loading meeting...",
  missingEntry: "Meeting not found.",
  sheet: {
    title: "Meeting history list",
    description: "Choose a meeting to view its details.",
  },
  questions: {
    delete: {
      title: "Delete meeting?",
      describe: (id) => `This will permanently remove meeting #${id} from local history.`,
      action: "Delete meeting",
    },
    clear: {
      title: "Clear meeting history?",
      describe: () => "This will permanently remove all local meeting history entries.",
      action: "Clear history",
    },
  },
};

const describeRow = (item: ShownMeeting) => ({
  timestamp: formatContextualDateTime(item.startedAt),
  badges: <HistoryModeBadge mode="meeting" />,
  preview: item.finalText?.slice(0, PREVIEW_LENGTH) || "(no transcript)",
});

export default function HistoryMeetingsPanel(props: HistoryPanelProps) {
  const panel = useHistoryPanel(props, MEETINGS);
  const { shownItem } = panel;
  const loadedId = shownItem?.speakerNamesJson === undefined ? null : shownItem.id;

  useEffect(() => {
    if (loadedId !== null) reportDictationErrorToEngine("");
  }, [loadedId]);

  return (
    <HistoryPanelLayout panel={panel} texts={TEXTS} describeRow={describeRow} hasPagerOnTop>
      {(item) => <MeetingDetailView item={item} />}
    </HistoryPanelLayout>
  );
}
