/*
 * Shows one stored request: header with actions, texts, media, app context and timing. The list's
 * item is enough to draw it, and the media bytes are filled in when the full entry arrives.
 * `getHistoryItemCapabilities` decides which audio actions are offered. A retry reports back
 * through the history store, by request id, and its status appears between the header and the
 * cards.
 */
import { Download } from "lucide-react";
import type { SyntheticEvent } from "react";
import { normalizeDictationWindowInfo } from "../../../src/shared/history/history-entry-payload.ts";
import type {
  HistoryEntryDetail,
  HistoryListItem,
} from "../../../src/shared/history/history-records.ts";
import { formatDuration } from "../../../src/shared/history/trace-timeline.ts";
import { parseJsonSafe } from "../../../src/shared/parse-json-safe.ts";
import { Button } from "../../ui/button.tsx";
import { InlineStatusAlert } from "../../ui/inline-status-alert.tsx";
import { describeEngineError } from "../state/describe-engine-error.ts";
import { useHistoryUiStore } from "../state/history-ui-store.ts";
import { formatDate } from "./date-labels.ts";
import { downloadRequestAudio } from "./download-request-audio.ts";
import { HistoryModeBadge, HistoryStatusBadge } from "./history-badges.tsx";
import { DetailBlock, HistoryDetailCard } from "./history-detail-card.tsx";
import { HistoryDetailHeader } from "./history-detail-header.tsx";
import { getHistoryItemCapabilities } from "./history-item.ts";
import { HistoryItemMenu } from "./history-item-menu.tsx";
import { RequestFeedbackButton } from "./request-feedback-button.tsx";
import { RequestTiming } from "./request-timing.tsx";
import { RetryButton } from "./retry-button.tsx";
import { retryHistoryRequest } from "./retry-history-request.ts";
import { StoredMedia } from "./stored-media.tsx";

/** The list brings everything but the media, which follow. */
export type ShownRequest = HistoryListItem &
  Partial<Pick<HistoryEntryDetail, "audioBytes" | "screenshotBytes">>;

function RequestAppContextCard({ windowInfoJson }: Pick<HistoryListItem, "windowInfoJson">) {
  const info = normalizeDictationWindowInfo(parseJsonSafe(windowInfoJson));
  // Window info that can't be made sense of leaves out the whole card, not just its rows.
  if (!info) return null;
  // `as const` keeps each row a pair of label and value; otherwise both would share one mixed
  // type. The order here is the order on screen, and a row whose text is missing or empty is
  // skipped.
  const rows = [
    ["Process", info.processName],
    ["Window", info.title],
    ["PID", info.pid],
  ] as const;
  return (
    <DetailBlock title="App Context">
      <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-4 gap-y-1 text-sm">
        {rows.map(
          ([label, value]) =>
            value && (
              <div key={label} className="contents">
                <dt className="text-muted-foreground">{label}</dt>
                <dd className="[overflow-wrap:anywhere]">{value}</dd>
              </div>
            ),
        )}
      </dl>
    </DetailBlock>
  );
}

/** Sound that was written as it came doesn't say how long it is. Chromium finds out at its end. */
function findLength({ currentTarget: player }: SyntheticEvent<HTMLAudioElement>): void {
  // A recording that states its length needs no detour and stays where it is.
  if (player.duration !== Infinity) return;
  // Has to be in place before the jump below, which brings the event about. It runs once only,
  // since a later change of duration would otherwise throw the listener back to the start.
  player.addEventListener("durationchange", () => (player.currentTime = 0), { once: true });
  // A position beyond any real end: the browser settles for the end it finds, and so learns the
  // length.
  player.currentTime = Number.MAX_SAFE_INTEGER;
}

interface RequestDetailProps {
  item: ShownRequest;
  /**
   * Called by the menu entry. Nothing is deleted or confirmed in here; that is up to the caller.
   */
  onDelete: () => void;
}

export function RequestDetail({ item, onDelete }: RequestDetailProps) {
  const { id, mode, status, errorMessage, warningMessage } = item;
  // Picks this request's status alone, so a retry of another request doesn't draw this one again.
  // It is `undefined` if there is none, and no alert is shown.
  const retryStatus = useHistoryUiStore((store) => store.retryStatusById[id]);
  const { canRetryFromAudio, canDownloadAudio, retry } = getHistoryItemCapabilities(item);
  // Governs the retry button in the header only. The one beside the audio is offered whatever the
  // status, as long as the audio allows a retry.
  const hasFailed = status === "error";
  // Shared by both retry buttons, so they start the same retry. The label serves twice: as the
  // button's text and as the start of the progress message.
  const onRetry = () =>
    retryHistoryRequest(id, `${retry.label} in progress...`, retry.mayLeaveComputer);
  // The error card depends on the message, not on the status, and puts the message through
  // `describeEngineError`, while a warning is shown as stored. Media sizes come with the list's
  // item and are known before the bytes. Media stored without a type are taken for "audio/webm"
  // and "image/png". `RequestTiming` goes by `requestId`, whereas the actions here go by the
  // numeric `id`.
  return (
    <>
      <HistoryDetailHeader
        title={`Request #${id}`}
        description={`${formatDate(item.startedAt)} · ${formatDuration(item.durationMs)}`}
      >
        <HistoryModeBadge mode={mode} />
        {hasFailed && <HistoryStatusBadge status={status} />}
        {hasFailed && canRetryFromAudio && (
          <RetryButton id={id} label={retry.label} variant="secondary" onRetry={onRetry} />
        )}
        <RequestFeedbackButton item={item} />
        <HistoryItemMenu
          onDownloadAudio={canDownloadAudio ? () => downloadRequestAudio(id) : undefined}
          onDelete={onDelete}
        />
      </HistoryDetailHeader>
      {retryStatus && <InlineStatusAlert {...retryStatus} />}
      <div className="grid gap-x-6 gap-y-4 @lg:grid-cols-2">
        <HistoryDetailCard
          full
          copy
          label="Final Text"
          value={item.finalText}
          className="text-base"
        />
        <HistoryDetailCard full copy label="Original Transcript" value={item.originalText} />
        {errorMessage && (
          <HistoryDetailCard
            full
            label="Error"
            value={describeEngineError(errorMessage)}
            className="text-destructive"
          />
        )}
        {warningMessage && <HistoryDetailCard full copy label="Warning" value={warningMessage} />}
        <StoredMedia
          name="audio"
          bytes={item.audioBytes}
          sizeBytes={item.audioSizeBytes}
          type={item.audioMimeType || "audio/webm"}
          actions={
            <>
              {canRetryFromAudio && (
                <RetryButton id={id} label={retry.label} variant="outline" onRetry={onRetry} />
              )}
              <Button variant="outline" size="sm" onClick={() => downloadRequestAudio(id)}>
                <Download className="size-4" />
                Download audio
              </Button>
            </>
          }
        >
          {(address) => (
            // biome-ignore lint/a11y/useMediaCaption: what it says stands above it
            <audio controls src={address} onLoadedMetadata={findLength} className="w-full" />
          )}
        </StoredMedia>
        <StoredMedia
          name="screenshot"
          bytes={item.screenshotBytes}
          sizeBytes={item.screenshotSizeBytes}
          type={item.screenshotMimeType || "image/png"}
        >
          {(address) => (
            <img
              src={address}
              alt={`Screenshot for request ${id}`}
              className="max-h-[28rem] max-w-full rounded-lg border object-contain"
            />
          )}
        </StoredMedia>
        <RequestAppContextCard windowInfoJson={item.windowInfoJson} />
        <RequestTiming requestId={item.requestId} />
      </div>
    </>
  );
}
