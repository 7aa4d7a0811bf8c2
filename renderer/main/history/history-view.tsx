/*
 * Shows the history tab with its two lists, requests and meetings. Which list is chosen lives in
 * the main view store, and a click on a trigger goes there through `handleSelectHistoryTab`. The
 * toolbar doesn't reach into the panels: it calls handlers from `useHistoryToolbarActions`, and
 * the panels are given the nonces from the same hook. Since a visited panel stays mounted while
 * hidden, `isActive` tells it whether it is the one on screen.
 */
import { RefreshCw, Trash2 } from "lucide-react";
import { useState } from "react";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../ui/tabs.tsx";
import { SignedInTab } from "../account/signed-in-tab.tsx";
import { IconActionButton } from "../layout/icon-action-button.tsx";
import { loadOnDemand } from "../layout/load-on-demand.tsx";
import { handleSelectHistoryTab } from "../state/main-view-navigation.ts";
import { type HistoryTabId, mainViewStore, normalizeHistoryTab } from "../state/main-view-store.ts";
import { MeetingRecoveryDraftCard } from "./meeting-recovery-draft-card.tsx";
import { useHistoryToolbarActions } from "./use-history-toolbar-actions.ts";

/**
 * Has to be made outside the component: made during a render, it would be a new component type
 * each time, and React would mount the panel afresh and lose its state.
 */
const HistoryRequestsPanel = loadOnDemand(
  () => import("./history-requests-panel.tsx"),
  "Loading request history...",
);
const HistoryMeetingsPanel = loadOnDemand(
  () => import("./history-meetings-panel.tsx"),
  "Loading meeting history...",
);

/**
 * Both contents are force-mounted, so nothing else hides the one that isn't chosen. Without the
 * `inactive` rule the two would stand below each other.
 */
const TAB_LOOK = "mt-3 flex min-h-0 flex-1 flex-col data-[state=inactive]:hidden";

function Toolbar({ tab }: { tab: HistoryTabId }) {
  const { handleHistoryRefresh, handleHistoryClear } = useHistoryToolbarActions();
  // Kept in the singular: "meeting" gives "Refresh meetings" as the tooltip and "Refresh meeting
  // history" as the label.
  const noun = tab === "meetings" ? "meeting" : "request";
  return (
    <div className="flex gap-2">
      <IconActionButton
        tooltip={`Refresh ${noun}s`}
        aria-label={`Refresh ${noun} history`}
        onClick={handleHistoryRefresh}
      >
        <RefreshCw />
      </IconActionButton>
      <IconActionButton
        tooltip={`Clear all ${noun}s`}
        aria-label={`Clear ${noun} history`}
        onClick={handleHistoryClear}
      >
        <Trash2 />
      </IconActionButton>
    </div>
  );
}

/** What was said and what was met about. Each list comes when it is first shown, and then stays. */
export default function HistoryView() {
  const isActive = mainViewStore((view) => view.activeTab === "history");
  const isLocked = mainViewStore((view) => view.tabLocks.history);
  const tab = mainViewStore((view) => view.activeHistoryTab);
  const signals = useHistoryToolbarActions();
  const [visited, setVisited] = useState<ReadonlySet<HistoryTabId>>(new Set([tab]));
  // Setting state during render makes React render again at once, before anything is shown. The
  // condition ends this after one round. A new set is needed because React compares by identity:
  // starting from {requests}, choosing meetings gives {requests, meetings}, and nothing is ever
  // taken out.
  if (!visited.has(tab)) setVisited(new Set([...visited, tab]));
  // False for both lists while another main tab is open or this one is locked, even though `tab`
  // still names one of them.
  const isShown = (id: HistoryTabId) => isActive && !isLocked && tab === id;

  // With manual activation the arrow keys only move the focus between the triggers. A list is
  // chosen, and so loaded, by click, Enter or Space.
  return (
    <SignedInTab
      tab="history"
      name="History"
      description="Request and meeting history are available for signed-in users."
    >
      <Tabs
        value={tab}
        onValueChange={(id) => handleSelectHistoryTab(normalizeHistoryTab(id))}
        activationMode="manual"
        className="flex min-h-0 flex-1 flex-col"
      >
        <div className="flex items-center justify-between px-3 pt-3 pr-6">
          <TabsList variant="line" aria-label="History types">
            <TabsTrigger variant="line" value="requests">
              Requests
            </TabsTrigger>
            <TabsTrigger variant="line" value="meetings">
              Meetings
            </TabsTrigger>
          </TabsList>
          <Toolbar tab={tab} />
        </div>
        <TabsContent forceMount tabIndex={-1} value="requests" className={TAB_LOOK}>
          {visited.has("requests") && (
            <HistoryRequestsPanel
              isActive={isShown("requests")}
              historyRefreshNonce={signals.historyRequestsRefreshSignal.nonce}
              historyRefreshAutoSelectLatest={signals.historyRequestsRefreshSignal.autoSelectLatest}
              historyClearNonce={signals.historyRequestsClearNonce}
            />
          )}
        </TabsContent>
        <TabsContent forceMount tabIndex={-1} value="meetings" className={TAB_LOOK}>
          {visited.has("meetings") && (
            <>
              <MeetingRecoveryDraftCard isActive={isShown("meetings")} />

              <HistoryMeetingsPanel
                isActive={isShown("meetings")}
                historyRefreshNonce={signals.historyMeetingsRefreshSignal.nonce}
                historyRefreshAutoSelectLatest={
                  signals.historyMeetingsRefreshSignal.autoSelectLatest
                }
                historyClearNonce={signals.historyMeetingsClearNonce}
              />
            </>
          )}
        </TabsContent>
      </Tabs>
    </SignedInTab>
  );
}
