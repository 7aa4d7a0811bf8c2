/*
 * Opens the feedback form for a request through the feedback store, and looks different once
 * feedback was submitted for it.
 */
import { MessageSquareText } from "lucide-react";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import { classNames } from "../../ui/class-names.ts";
import { IconActionButton } from "../layout/icon-action-button.tsx";
import { useRequestFeedbackStore } from "./request-feedback-store.ts";

export function RequestFeedbackButton({ item }: { item: HistoryListItem }) {
  // Asks only whether the id is a key, whatever is stored under it. As the result is a boolean,
  // feedback on other requests doesn't draw this button again.
  const hasFeedback = useRequestFeedbackStore(({ submittedById }) => item.id in submittedById);
  const openForItem = useRequestFeedbackStore((store) => store.openForItem);
  return (
    <IconActionButton
      tooltip={hasFeedback ? "Update feedback" : "Add feedback"}
      aria-label={hasFeedback ? "Update feedback" : "Feedback"}
      className={classNames(hasFeedback && "border-primary text-primary")}
      onClick={() => openForItem(item)}
    >
      <MessageSquareText />
    </IconActionButton>
  );
}
