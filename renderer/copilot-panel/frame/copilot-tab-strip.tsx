import { clsx } from "clsx";
import { SquarePen, X } from "lucide-react";
import type { KeyboardEvent } from "react";
import { FOCUS_RING } from "../../ui/focus-ring.ts";
import { focusInputWhenIdle } from "../conversation/question-inputs.ts";
import { IconButton } from "../icon-button.tsx";
import { closeTab, switchTab, useCopilotPanelStore } from "../tabs/copilot-panel-store.ts";
import { hasAnyTabContent, splitVisibleTabs } from "../tabs/open-tabs.ts";
import { ClearChats } from "./clear-chats.tsx";
import { ConversationHistoryMenu } from "./conversation-history-menu.tsx";
import { startNewQuestion, useNewQuestion } from "./new-question.ts";
import { TabLabel, useTabSummary } from "./tab-label.tsx";

const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

const elementId = (tabId: string) => `conversation-${tabId}`;

function moveByArrow(event: KeyboardEvent, tabIds: readonly string[], tabId: string): void {
  const step = STEPS[event.key];
  const target = step && tabIds.at((tabIds.indexOf(tabId) + step) % tabIds.length);
  if (!target) return;
  event.preventDefault();
  switchTab(target);
  requestAnimationFrame(() => document.getElementById(elementId(target))?.focus());
}

interface TabProps {
  tabId: string;
  onKeyDown(event: KeyboardEvent): void;
}

function ConversationTab({ tabId, onKeyDown }: TabProps) {
  const summary = useTabSummary(tabId);
  const isActive = useCopilotPanelStore(({ activeTabId }) => activeTabId === tabId);
  return (
    <div className="group relative min-w-0">
      <button
        type="button"
        role="tab"
        id={elementId(tabId)}
        aria-selected={isActive}
        tabIndex={isActive ? 0 : -1}
        title={summary.title}
        onClick={() => switchTab(tabId)}
        onKeyDown={onKeyDown}
        className={clsx(
          FOCUS_RING,
          "flex h-7 w-full items-center gap-1.5 rounded-md pl-2 text-left text-xs transition-colors",
          isActive
            ? "bg-secondary pr-7 font-medium text-foreground"
            : "pr-2 text-muted-foreground group-hover:bg-secondary group-hover:text-foreground",
        )}
      >
        <TabLabel {...summary} />
      </button>
      <IconButton
        name={`Close ${summary.title}`}
        title="Close conversation"
        onClick={({ detail }) => {
          // The second click of a double click falls on the next chat, which slid under the pointer.
          if (detail > 1) return;
          closeTab(tabId);
          focusInputWhenIdle();
        }}
        className={clsx(
          "absolute top-1 right-1 size-5 [&_svg]:size-3",
          // Over the end of the title, which needs the room while nobody points at it.
          !isActive && "bg-secondary opacity-0 focus-visible:opacity-100 group-hover:opacity-100",
        )}
      >
        <X />
      </IconButton>
    </div>
  );
}

function ConversationTabs({ tabIds }: { tabIds: readonly string[] }) {
  return (
    <>
      {/* The list owns its tabs from afar: the buttons that close them must not be inside it. */}
      <div
        role="tablist"
        aria-label="Copilot conversations"
        aria-owns={tabIds.map(elementId).join(" ")}
        className="absolute"
      />
      {tabIds.map((tabId) => (
        <ConversationTab
          key={tabId}
          tabId={tabId}
          onKeyDown={(event) => moveByArrow(event, tabIds, tabId)}
        />
      ))}
    </>
  );
}

export function CopilotTabStrip() {
  const tabOrder = useCopilotPanelStore((panel) => panel.tabOrder);
  const hasTabs = useCopilotPanelStore(hasAnyTabContent);
  const isStarting = useNewQuestion((question) => question.isStarting);
  const { visible, history } = splitVisibleTabs(tabOrder);
  return (
    <nav
      aria-label="Conversations"
      className="flex shrink-0 items-center gap-0.5 border-b px-1.5 pb-1.5"
    >
      <div className="mr-1 grid h-7 min-w-0 flex-1 grid-cols-3 gap-1">
        {hasTabs && <ConversationTabs tabIds={visible} />}
      </div>
      <IconButton name="New question" disabled={isStarting} onClick={startNewQuestion}>
        <SquarePen className={clsx(isStarting && "motion-safe:animate-pulse")} />
      </IconButton>
      <ClearChats tabCount={tabOrder.length} />
      <ConversationHistoryMenu tabIds={history} />
    </nav>
  );
}
