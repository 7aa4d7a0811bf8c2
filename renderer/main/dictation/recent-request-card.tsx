/*
 * Shows one request from the history with its text, state and actions. The rewrite toggle picks
 * which version of the text is used, and that choice reaches both the clamped text and the copy
 * button. What can be retried or downloaded comes from the item's capabilities, while the retry,
 * download and deletion themselves are left to the caller.
 */
import { AudioLines } from "lucide-react";
import { useState } from "react";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import type { HistoryRetryStatus } from "../../../src/shared/history/history-retry-result.ts";
import { classNames } from "../../ui/class-names.ts";
import { formatContextualDateTime } from "../history/date-labels.ts";
import { HistoryFailedStatusIcon, HistoryModeBadge } from "../history/history-badges.tsx";
import { HistoryCopyButton } from "../history/history-copy-button.tsx";
import { getHistoryItemCapabilities, getHistoryItemPreview } from "../history/history-item.ts";
import { HistoryItemMenu } from "../history/history-item-menu.tsx";
import { useRequestFeedbackStore } from "../history/request-feedback-store.ts";
import { RetryButton } from "../history/retry-button.tsx";
import { HintText } from "../layout/texts.tsx";
import { ClampedText } from "./clamped-text.tsx";
import { useRewriteToggle } from "./use-rewrite-toggle.ts";

interface RecentRequestCardProps {
  item: HistoryListItem;
  /**
   * Sets the card apart with a label, a background and larger text, and lets a failed request
   * offer its retry openly instead of only in the menu.
   */
  latest?: boolean;
  /**
   * A missing status and an empty message both show no line.
   */
  retryStatus: HistoryRetryStatus | undefined;
  /**
   * Receives the flag from the item's own retry capability, so the caller learns with each retry
   * whether it may leave the computer.
   */
  onRetry: (mayLeaveComputer: boolean) => void;
  onDownloadAudio: () => void;
  onDelete: () => void;
}

export function RecentRequestCard({
  item,
  latest = false,
  retryStatus,
  onRetry,
  onDownloadAudio,
  onDelete,
}: RecentRequestCardProps) {
  // Kept in the card, so each one opens by itself and is closed again after a remount.
  const [isExpanded, setIsExpanded] = useState(false);
  const openForItem = useRequestFeedbackStore((store) => store.openForItem);
  const rewrite = useRewriteToggle(item);
  // May be empty, for instance when a request failed. The card then shows the preview in muted
  // color, and the copy button falls back to that same preview.
  const output = rewrite.isUndone ? item.originalText : item.finalText;
  // The chosen version is put in place of finalText, so the preview follows the toggle without
  // knowing of it.
  const text = getHistoryItemPreview({ ...item, finalText: output });
  const { canRetryFromAudio, canDownloadAudio, retry } = getHistoryItemCapabilities(item);
  // Shared by the open retry button and the menu entry, so both carry the same label and pass the
  // same flag. The menu gets null instead when the audio cannot be retried.
  const retryAction = {
    icon: AudioLines,
    label: retry.label,
    onSelect: () => onRetry(retry.mayLeaveComputer),
  };
  // What was said a moment ago is still wanted, and its sound is there.
  const isWaitedFor = latest && item.status === "error" && canRetryFromAudio;
  // The copy button is only made transparent until the card is hovered or holds focus. It stays in
  // the tab order that way, and reaching it by keyboard makes it visible. A failed latest request
  // with usable audio has the retry button in its place.
  return (
    <li className={classNames("group flex gap-3 py-4 pr-3 pl-5", latest && "rounded-xl bg-muted")}>
      <div className="min-w-0 flex-1">
        {latest && <HintText className="mb-1">Latest</HintText>}
        <ClampedText
          text={text}
          isExpanded={isExpanded}
          onToggleExpanded={() => setIsExpanded(!isExpanded)}
          className={classNames(
            latest ? "text-[15px]" : "text-sm",
            // Tovrin's words, and nobody's that were spoken.
            !output && "text-muted-foreground",
          )}
        />
        {retryStatus?.message && (
          <p
            className={classNames(
              "mt-2 text-sm",
              retryStatus.isError ? "text-destructive" : "text-muted-foreground",
            )}
          >
            {retryStatus.message}
          </p>
        )}
        <footer className="mt-2 flex items-center gap-2">
          <HintText>{formatContextualDateTime(item.startedAt)}</HintText>
          <HintText aria-hidden>·</HintText>
          <HistoryModeBadge mode={item.mode} />
          <HistoryFailedStatusIcon status={item.status} />
          {item.mode === "dictation" && item.status === "warning" && (
            <HintText>Without AI rewrite</HintText>
          )}
        </footer>
      </div>
      <div className="flex items-start gap-1">
        {isWaitedFor ? (
          <RetryButton
            id={item.id}
            label={retry.label}
            variant="outline"
            onRetry={retryAction.onSelect}
          />
        ) : (
          <span className="opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100">
            <HistoryCopyButton text={output || text} label="request output" />
          </span>
        )}
        <HistoryItemMenu
          retryAction={canRetryFromAudio ? retryAction : null}
          rewriteAction={rewrite.action}
          onFeedback={() => openForItem(item)}
          onDownloadAudio={canDownloadAudio ? onDownloadAudio : undefined}
          onDelete={onDelete}
        />
      </div>
    </li>
  );
}
