import { type ReactNode, useState } from "react";
import { formatShortcutDisplayText } from "../../../src/shared/settings/hotkey-grammar.ts";
import { ViewNet } from "../../ui/failure-net.tsx";
import { SignedInTab } from "../account/signed-in-tab.tsx";
import { DictationHomeView } from "../dictation/dictation-home-view.tsx";
import { loadOnDemand } from "../layout/load-on-demand.tsx";
import { TabPanel } from "../layout/tab-panel.tsx";
import { startFirstTimeOnboarding } from "../onboarding/onboarding-record.ts";
import {
  handleSelectHistoryTab,
  handleSelectSettingsSection,
  handleSelectTab,
} from "../state/main-view-navigation.ts";
import { type MainTabId, type MainViewId, mainViewStore } from "../state/main-view-store.ts";
import { useSignedInOnboardingStore } from "../state/signed-in-onboarding-store.ts";
import { useShortcuts } from "../state/use-shortcuts.ts";
import { focusActiveTab } from "./tab-strip.tsx";

const CopilotView = loadOnDemand(() => import("../copilot/copilot-view.tsx"), "Loading Copilot...");
const GuideView = loadOnDemand(() => import("../guide/guide-view.tsx"), "Loading guide...");
const HistoryView = loadOnDemand(() => import("../history/history-view.tsx"), "Loading history...");
const MeetingsView = loadOnDemand(
  () => import("../meetings/meetings-view.tsx"),
  "Loading Meetings...",
);
const SettingsView = loadOnDemand(
  () => import("../settings/settings-view.tsx"),
  "Loading settings...",
);

function Guide() {
  const shortcuts = useShortcuts();
  return (
    <GuideView
      active
      transcriptionHotkeyText={formatShortcutDisplayText(shortcuts?.baseAssistantHotkey)}
      copilotHotkeyText={formatShortcutDisplayText(shortcuts?.copilotLatchHotkey)}
      onBack={() => handleSelectTab("dictation")}
      onOpenSettings={() => {
        handleSelectSettingsSection("hotkeys");
        handleSelectTab("settings");
      }}
    />
  );
}

function replayTutorial(): void {
  startFirstTimeOnboarding();
  useSignedInOnboardingStore.getState().open();
  handleSelectTab("dictation");
}

/** What fails in one tab stays in it. */
function View({ tab, children }: { tab: MainViewId; children: ReactNode }) {
  const isActive = mainViewStore((view) => view.activeTab === tab);
  return (
    <ViewNet hidden={!isActive} onShownAgain={focusActiveTab}>
      {children}
    </ViewNet>
  );
}

/** One for each tab. Whatever was shown once stays mounted with its state; only the guide goes. */
export function Views({ onSelectTab }: { onSelectTab: (tab: MainTabId) => void }) {
  const activeTab = mainViewStore((view) => view.activeTab);
  const [visited, setVisited] = useState<ReadonlySet<MainViewId>>(new Set([activeTab]));
  if (!visited.has(activeTab)) setVisited(new Set([...visited, activeTab]));

  return (
    <>
      <View tab="dictation">
        <TabPanel
          active={activeTab === "dictation"}
          id="view-dictation"
          role="tabpanel"
          aria-labelledby="tab-dictation"
          // The list grows with the first dictations, and nothing above it may move aside.
          className="[scrollbar-gutter:stable_both-edges]"
        >
          <DictationHomeView />
        </TabPanel>
      </View>
      {activeTab === "how-it-works" && (
        <View tab="how-it-works">
          <Guide />
        </View>
      )}
      <View tab="copilot">{visited.has("copilot") && <CopilotView />}</View>
      <View tab="history">{visited.has("history") && <HistoryView />}</View>
      <View tab="meeting">
        <SignedInTab
          tab="meeting"
          name="Meetings"
          description="Meetings transcription is available for signed-in users."
        >
          {visited.has("meeting") && <MeetingsView />}
        </SignedInTab>
      </View>
      <View tab="settings">
        {visited.has("settings") && (
          <SettingsView
            onMeetingHistory={() => {
              handleSelectHistoryTab("meetings");
              onSelectTab("history");
            }}
            onReplayTutorial={replayTutorial}
          />
        )}
      </View>
    </>
  );
}
