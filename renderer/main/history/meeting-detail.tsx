/*
 * Shows one stored meeting: its times, transcript, speakers' names and echo diagnostics. It can be
 * drawn from the list's item alone and is drawn again with more once the full entry is there, so
 * whatever depends on the later fields must cope with their absence.
 */
import type {
  MeetingDetail,
  MeetingListItem,
} from "../../../src/shared/history/history-records.ts";
import { readTranscriptText } from "../../../src/shared/meetings/transcript-text.ts";
import { TranscriptParagraphs } from "../meetings/transcript-paragraphs.tsx";
import { formatDate } from "./date-labels.ts";
import { HistoryModeBadge } from "./history-badges.tsx";
import { HistoryCopyButton } from "./history-copy-button.tsx";
import { DetailBlock, HistoryDetailCard } from "./history-detail-card.tsx";
import { HistoryDetailHeader } from "./history-detail-header.tsx";
import {
  buildEchoDiagnosticsText,
  buildSpeakerNamesText,
  formatMeetingDuration,
  readSpeakerNames,
} from "./meeting-texts.ts";

/** The list brings everything but the speakers' names and the diagnostics, which follow. */
export type ShownMeeting = Omit<MeetingListItem, "hasMicAudio" | "hasSystemAudio"> &
  Partial<Pick<MeetingDetail, "speakerNamesJson" | "diagnosticsJson">>;

/**
 * One shared object, so that a new render doesn't hand the paragraphs a new one.
 */
const NO_NAMES = {};

function SavedTranscript({ item }: { item: ShownMeeting }) {
  const { finalText } = item;
  if (!finalText) return <HistoryDetailCard label="Transcript" value="No transcript available." />;
  // Runs on each render, so names that arrive later find their way into the paragraphs. The copy
  // button takes the stored text instead, without this step.
  const paragraphs = readTranscriptText(finalText, readSpeakerNames(item));
  return (
    <DetailBlock
      title="Transcript"
      actions={<HistoryCopyButton text={finalText} label="Transcript" />}
    >
      <div className="grid gap-3 leading-relaxed">
        <TranscriptParagraphs
          paragraphs={paragraphs}
          speakerNames={paragraphs.some(({ speaker }) => speaker) ? NO_NAMES : null}
        />
      </div>
    </DetailBlock>
  );
}

export function MeetingDetailView({ item }: { item: ShownMeeting }) {
  // A count of 1 gives "1 speaker", 3 gives "3 speakers", and an unknown count "0 speakers".
  const speakers = item.speakerCount === 1 ? "1 speaker" : `${item.speakerCount ?? 0} speakers`;
  const diagnostics = buildEchoDiagnosticsText(item);
  // `undefined` names mean that the full entry isn't here yet, so their card waits. Once it is,
  // the card appears even if nobody was named. Diagnostics are left out whenever their text is
  // empty.
  return (
    <>
      <HistoryDetailHeader
        title={`Meeting #${item.id}`}
        description={[
          formatDate(item.startedAt),
          formatMeetingDuration(item.durationMs),
          speakers,
        ].join(" • ")}
      >
        <HistoryModeBadge mode="meeting" />
      </HistoryDetailHeader>
      <HistoryDetailCard label="Completed" value={formatDate(item.completedAt)} />
      <SavedTranscript item={item} />
      {item.speakerNamesJson !== undefined && (
        <HistoryDetailCard copy label="Speaker Names" value={buildSpeakerNamesText(item)} />
      )}
      {diagnostics && <HistoryDetailCard copy label="Echo Diagnostics" value={diagnostics} />}
    </>
  );
}
