import { formatDate } from "../../../src/shared/history/date-labels.ts";
import type {
  MeetingDetail,
  MeetingListItem,
} from "../../../src/shared/history/history-records.ts";
import { HistoryModeBadge } from "./history-badges.tsx";
import { HistoryDetailCard } from "./history-detail-card.tsx";
import { HistoryDetailHeader } from "./history-detail-header.tsx";
import {
  buildEchoDiagnosticsText,
  buildSpeakerNamesText,
  formatMeetingDuration,
} from "./meeting-texts.ts";

/** The list brings everything but the speakers' names and the diagnostics, which follow. */
export type ShownMeeting = Omit<MeetingListItem, "hasMicAudio" | "hasSystemAudio"> &
  Partial<Pick<MeetingDetail, "speakerNamesJson" | "diagnosticsJson">>;

export function MeetingDetailView({ item }: { item: ShownMeeting }) {
  const duration = formatMeetingDuration(item.durationMs);
  const speakerCount = item.speakerCount ?? 0;
  const diagnostics = buildEchoDiagnosticsText(item);
  return (
    <>
      <HistoryDetailHeader
        title={`Meeting #${item.id}`}
        description={[formatDate(item.createdAt), duration, `${speakerCount} speakers`].join(" • ")}
      >
        <HistoryModeBadge mode="meeting" />
      </HistoryDetailHeader>
      <div className="grid gap-x-6 gap-y-4 @lg:grid-cols-2">
        <HistoryDetailCard label="Started" value={formatDate(item.startedAt)} />
        <HistoryDetailCard label="Completed" value={formatDate(item.completedAt)} />
        <HistoryDetailCard label="Duration" value={duration} />
        <HistoryDetailCard label="Speaker Count" value={String(speakerCount)} />
        <HistoryDetailCard
          full
          copy
          label="Transcript"
          value={item.finalText || "No transcript available."}
          className="text-base"
        />
        {item.speakerNamesJson !== undefined && (
          <HistoryDetailCard full copy label="Speaker Names" value={buildSpeakerNamesText(item)} />
        )}
        {diagnostics && (
          <HistoryDetailCard full copy label="Echo Diagnostics" value={diagnostics} />
        )}
      </div>
    </>
  );
}
