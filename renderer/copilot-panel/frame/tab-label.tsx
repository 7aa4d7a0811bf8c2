import { LoaderCircle, MessageSquare } from "lucide-react";
import { useShallow } from "zustand/shallow";
import { useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import { UNTITLED } from "../tabs/copilot-panel-tab.ts";

/** Only what is shown of a tab, so that the pieces of an answer don't redraw the strip. */
export function useTabSummary(tabId: string) {
  return useCopilotPanelStore(
    useShallow(({ tabsById }) => {
      const tab = tabsById[tabId];
      return {
        title: tab?.title || UNTITLED,
        isStreaming: tab?.streamState === "streaming",
        isUnread: tab?.unread === true,
      };
    }),
  );
}

export function TabLabel({ title, isStreaming, isUnread }: ReturnType<typeof useTabSummary>) {
  return (
    <>
      {isStreaming ? (
        <LoaderCircle className="size-3.5 shrink-0 motion-safe:animate-spin" aria-hidden />
      ) : (
        <MessageSquare className="size-3.5 shrink-0" aria-hidden />
      )}
      <span className="min-w-0 flex-1 truncate">{title}</span>
      {isUnread && (
        <span
          role="img"
          aria-label="Unread response"
          className="size-2 shrink-0 rounded-full bg-primary"
        />
      )}
    </>
  );
}
