import { clsx } from "clsx";
import { memo, useState } from "react";
import { Button } from "../../ui/button.tsx";
import { InlineStatusAlert } from "../../ui/inline-status-alert.tsx";
import { formatContextSummary } from "../context/context-summary.ts";
import type { ConversationTurn, QuestionTurn } from "../tabs/copilot-panel-tab.ts";
import { turnKey } from "./conversation-turns.ts";
import { CopilotMessageActions } from "./message-actions.tsx";
import { MessageResponse } from "./message-response.tsx";
import { PlainText } from "./plain-text.tsx";
import { getTurnActions, type TypeTargets } from "./type-targets.ts";

const LONG_QUESTION = 140;
const isLong = (text: string): boolean => text.length > LONG_QUESTION || /[\r\n]/.test(text);

function Question({ turn, isPinned }: { turn: QuestionTurn; isPinned: boolean }) {
  const [isExpanded, setIsExpanded] = useState(false);
  const isCut = isPinned && isLong(turn.text);
  const context = turn.contextSummary && formatContextSummary(turn.contextSummary);
  return (
    <div className="ml-auto w-fit max-w-[85%] rounded-xl rounded-br-sm bg-secondary px-3 py-2">
      <PlainText
        className={clsx(isCut && (isExpanded ? "max-h-40 overflow-y-auto" : "line-clamp-2"))}
      >
        {turn.text}
      </PlainText>
      {context && (
        <p
          role="note"
          aria-label={`Context used: ${context}`}
          className="mt-1 truncate text-muted-foreground text-xs"
        >
          {context}
        </p>
      )}
      {isCut && (
        <Button
          variant="link"
          size="sm"
          aria-expanded={isExpanded}
          onClick={() => setIsExpanded(!isExpanded)}
          className="h-6 px-0"
        >
          {isExpanded ? "Less" : "More"}
        </Button>
      )}
    </div>
  );
}

interface CopilotTurnViewProps {
  /** Names it among the turns of all chats. */
  answerKey: string;
  turn: ConversationTurn;
  index: number;
  /** An answer to a question that was asked here is formatted, also when it may be typed elsewhere. */
  isFormatted: boolean;
  /** The question of the answer that is being read stays above it. */
  isPinned: boolean;
  isLatestActionable: boolean;
  targets: TypeTargets;
}

/** One question or answer. Drawn again only when it changes itself. */
export const CopilotTurnView = memo(function CopilotTurnView({
  answerKey,
  turn,
  index,
  isFormatted,
  isPinned,
  isLatestActionable,
  targets,
}: CopilotTurnViewProps) {
  const { copyText, canCopy, canType } = getTurnActions(turn, targets);
  return (
    <div
      data-turn={turnKey(turn.role, index)}
      className={clsx("group py-1.5", isPinned && "sticky top-0 z-10 bg-background")}
    >
      {turn.role === "user" ? (
        // A new answer pins its question anew, and short.
        <Question key={String(isPinned)} turn={turn} isPinned={isPinned} />
      ) : turn.errorMessage !== null ? (
        <InlineStatusAlert isError message={turn.errorMessage} />
      ) : isFormatted ? (
        <MessageResponse text={turn.content} />
      ) : (
        <PlainText className="leading-relaxed">{turn.content}</PlainText>
      )}
      {canCopy && (
        <CopilotMessageActions
          answerKey={answerKey}
          text={copyText}
          targets={targets}
          canType={canType}
          isLatest={isLatestActionable}
        />
      )}
    </div>
  );
});
