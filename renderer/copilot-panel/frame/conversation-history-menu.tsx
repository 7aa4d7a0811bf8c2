import { ChevronDown } from "lucide-react";
import { Button } from "../../ui/button.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/dropdown-menu.tsx";
import { switchTab, useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import { formatRelativeTabTime } from "../tabs/relative-tab-time.ts";
import { TabLabel, useTabSummary } from "./tab-label.tsx";

function HistoryItem({ tabId }: { tabId: string }) {
  const summary = useTabSummary(tabId);
  const updatedAt = useCopilotPanelStore(({ tabsById }) => tabsById[tabId]?.updatedAt ?? 0);
  return (
    <DropdownMenuItem onSelect={() => switchTab(tabId)}>
      <TabLabel {...summary} />
      <span className="shrink-0 text-muted-foreground text-xs tabular-nums">
        {formatRelativeTabTime(updatedAt, Date.now())}
      </span>
    </DropdownMenuItem>
  );
}

/** The chats that found no place in the strip. */
export function ConversationHistoryMenu({ tabIds }: { tabIds: readonly string[] }) {
  if (tabIds.length === 0) return null;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          aria-label={`Open conversation history, ${tabIds.length} items`}
          className="h-7 gap-1 px-2 text-muted-foreground tabular-nums"
        >
          More {tabIds.length}
          <ChevronDown className="size-3.5" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" sideOffset={6} className="max-h-72 w-72">
        {tabIds.map((tabId) => (
          <HistoryItem key={tabId} tabId={tabId} />
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
