import { Bot, History, type LucideIcon, Mic, Settings, Users } from "lucide-react";
import type { KeyboardEvent, ReactNode } from "react";
import { tabsTriggerVariants } from "../../ui/tabs-trigger-variants.ts";
import { BetaLabel } from "../layout/beta-label.tsx";
import {
  MAIN_TAB_IDS,
  type MainTabId,
  type MainViewId,
  mainViewStore,
} from "../state/main-view-store.ts";

const TABS: Record<MainTabId, { Icon: LucideIcon; label: ReactNode }> = {
  dictation: { Icon: Mic, label: "Dictation" },
  copilot: { Icon: Bot, label: "Copilot" },
  meeting: { Icon: Users, label: <BetaLabel>Meetings</BetaLabel> },
  history: { Icon: History, label: "History" },
  settings: { Icon: Settings, label: "Settings" },
};

const TAB_COUNT = MAIN_TAB_IDS.length;

/** The tab that a key leads to from the one at `index`. */
const KEY_TARGETS: Record<string, (index: number) => number> = {
  ArrowRight: (index) => (index + 1) % TAB_COUNT,
  ArrowLeft: (index) => (index - 1 + TAB_COUNT) % TAB_COUNT,
  Home: () => 0,
  End: () => TAB_COUNT - 1,
};

/** The guide has no tab; the one it was opened from stands in for it. */
const tabOf = (view: MainViewId): MainTabId => (view === "how-it-works" ? "dictation" : view);

export function focusActiveTab(): void {
  document.getElementById(`tab-${tabOf(mainViewStore.getState().activeTab)}`)?.focus();
}

interface TabStripProps {
  /** Answers false when the view stays where it is. */
  onSelectTab: (tab: MainTabId) => boolean;
}

export function TabStrip({ onSelectTab }: TabStripProps) {
  const activeTab = mainViewStore((view) => view.activeTab);
  const tabStop = tabOf(activeTab);

  const moveByKey = (event: KeyboardEvent, index: number) => {
    const tab = MAIN_TAB_IDS[KEY_TARGETS[event.key]?.(index) ?? -1];
    if (!tab) return;
    event.preventDefault();
    if (onSelectTab(tab)) focusActiveTab();
  };

  return (
    <div role="tablist" aria-label="Primary views" className="flex items-center gap-1 pb-1">
      {MAIN_TAB_IDS.map((tab, index) => {
        const { Icon, label } = TABS[tab];
        return (
          <button
            key={tab}
            type="button"
            role="tab"
            id={`tab-${tab}`}
            aria-controls={`view-${tab}`}
            aria-selected={tab === activeTab}
            data-state={tab === activeTab ? "active" : "inactive"}
            tabIndex={tab === tabStop ? 0 : -1}
            className={tabsTriggerVariants({ variant: "line" })}
            onClick={() => onSelectTab(tab)}
            onKeyDown={(event) => moveByKey(event, index)}
          >
            <Icon />
            {label}
          </button>
        );
      })}
    </div>
  );
}
