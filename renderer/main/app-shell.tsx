import { CircleHelp } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { getApplicationName } from "../../src/shared/settings/config-normalize.ts";
import { Badge } from "../ui/badge.tsx";
import { Button } from "../ui/button.tsx";
import { StaticLogoMark } from "../ui/static-logo-mark.tsx";
import { DesktopTitleBar } from "./desktop-title-bar.tsx";
import { useRequestFeedbackStore } from "./history/request-feedback-store.ts";
import { loadOnDemand } from "./layout/load-on-demand.tsx";
import { AppNameHeading } from "./layout/texts.tsx";
import { getCurrentOnboardingStep, getOnboardingStatus } from "./onboarding/onboarding-record.ts";
import { focusActiveTab, TabStrip } from "./shell/tab-strip.tsx";
import { discardUnsavedSettings, wouldLoseSettings } from "./shell/unsaved-settings.ts";
import { useOnboardingWindowMode } from "./shell/use-onboarding-window-mode.ts";
import { UserMenuButton } from "./shell/user-menu-button.tsx";
import { Views } from "./shell/views.tsx";
import { handleSelectTab } from "./state/main-view-navigation.ts";
import { type MainTabId, type MainViewId, mainViewStore } from "./state/main-view-store.ts";
import { useRuntimeStateField } from "./state/runtime-state.ts";
import { useSignedInOnboardingStore } from "./state/signed-in-onboarding-store.ts";

const DiscardSettingsDialog = loadOnDemand(() => import("./shell/discard-settings-dialog.tsx"));
const RequestFeedbackModal = loadOnDemand(() => import("./history/request-feedback-modal.tsx"));
const SignedInOnboardingFlow = loadOnDemand(
  () => import("./onboarding/signed-in-onboarding.tsx"),
  "Loading tutorial...",
);
const UserMenu = loadOnDemand(() => import("./shell/user-menu.tsx"), <UserMenuButton />);

function ShellTitleBar() {
  const config = useRuntimeStateField("config");
  const { tier } = useRuntimeStateField("authState");
  return (
    <DesktopTitleBar>
      <StaticLogoMark className="h-4 shrink-0" />
      <AppNameHeading id="app-name" className="truncate">
        {config ? getApplicationName(config) : "Tovrin"}
      </AppNameHeading>
      {tier === "pro" && <Badge variant="secondary">PRO</Badge>}
      <span className="ml-auto shrink-0">
        <UserMenu />
      </span>
    </DesktopTitleBar>
  );
}

/** What led to another view may have gone with the last one, and the keys with it. */
function useFocusInView(activeTab: MainViewId): void {
  const lastTab = useRef(activeTab);
  useEffect(() => {
    if (lastTab.current === activeTab) return;
    lastTab.current = activeTab;
    const { activeElement, body } = document;
    if (activeElement === body || !activeElement?.checkVisibility()) focusActiveTab();
  }, [activeTab]);
}

function TabbedShell({ onSelectTab }: { onSelectTab: (tab: MainTabId) => boolean }) {
  const activeTab = mainViewStore((view) => view.activeTab);
  useFocusInView(activeTab);
  return (
    <>
      <ShellTitleBar />
      <nav className="flex shrink-0 items-center justify-between border-b px-3">
        <TabStrip onSelectTab={onSelectTab} />
        {activeTab === "dictation" && (
          <Button variant="ghost" size="sm" onClick={() => handleSelectTab("how-it-works")}>
            <CircleHelp className="size-4" />
            How it works
          </Button>
        )}
      </nav>
      <main className="flex min-h-0 flex-1 flex-col">
        <Views onSelectTab={onSelectTab} />
      </main>
    </>
  );
}

function Walkthrough() {
  return (
    <>
      <DesktopTitleBar />
      <SignedInOnboardingFlow />
    </>
  );
}

/** The window of whoever is signed in. */
export function AppShell() {
  const isWalkthroughOpen = useSignedInOnboardingStore((store) => store.isOpen);
  const hasFeedbackOpen = useRequestFeedbackStore((store) => store.activeItem !== null);
  /** Where the user wanted to go while a settings page had unsaved changes. */
  const [heldBack, setHeldBack] = useState<{ tab: MainTabId; isAsking: boolean } | null>(null);
  useOnboardingWindowMode();

  // Before the first picture: the tabs would flash up behind the walkthrough.
  useLayoutEffect(() => {
    const isNewcomer = getOnboardingStatus() === null && getCurrentOnboardingStep() !== null;
    useSignedInOnboardingStore.getState().initialize(isNewcomer);
  }, []);

  const selectTab = (tab: MainTabId) => {
    const isHeldBack = wouldLoseSettings(tab);
    if (isHeldBack) setHeldBack({ tab, isAsking: true });
    else handleSelectTab(tab);
    return !isHeldBack;
  };

  return (
    <>
      {isWalkthroughOpen ? <Walkthrough /> : <TabbedShell onSelectTab={selectTab} />}
      {heldBack && (
        <DiscardSettingsDialog
          open={heldBack.isAsking}
          onClose={() => setHeldBack({ ...heldBack, isAsking: false })}
          onDiscard={() => {
            discardUnsavedSettings();
            handleSelectTab(heldBack.tab);
          }}
          onClosed={focusActiveTab}
        />
      )}
      {hasFeedbackOpen && <RequestFeedbackModal />}
    </>
  );
}
