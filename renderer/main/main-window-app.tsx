import { type ReactNode, useEffect, useState } from "react";
import { ViewNet } from "../ui/failure-net.tsx";
import { handleAccountSignIn } from "./account/account-actions.ts";
import { AppUpdateBanner } from "./account/app-update-banner.tsx";
import { AppShell } from "./app-shell.tsx";
import { useBootstrapStore } from "./bootstrap-main-window.ts";
import { DesktopTitleBar } from "./desktop-title-bar.tsx";
import { useHistoryAutoRefresh } from "./history/use-history-auto-refresh.ts";
import { loadOnDemand } from "./layout/load-on-demand.tsx";
import { focusActiveTab } from "./shell/tab-strip.tsx";
import { reportStartupMilestone } from "./startup-report.ts";
import { StartupSplash } from "./startup-splash.tsx";
import { mainViewStore } from "./state/main-view-store.ts";
import { useTabViewedAnalytics } from "./state/ui-analytics.ts";
import { useEngineStateBindings } from "./use-engine-state-bindings.ts";

const Toaster = loadOnDemand(() => import("../ui/toaster.tsx"));
const WelcomeScreen = loadOnDemand(() => import("./welcome/welcome-screen.tsx"));

function MainWindowProviders({ children }: { children: ReactNode }) {
  useEffect(() => reportStartupMilestone("main-ui-interactive"), []);
  return (
    <>
      <AppUpdateBanner />
      {children}
      <Toaster />
    </>
  );
}

function Screen() {
  const hasBootstrapped = useBootstrapStore((store) => store.hasBootstrapped);
  const isSignedOut = mainViewStore((view) => view.tabLocks.dictation);
  const isSignedIn = hasBootstrapped && !isSignedOut;
  useTabViewedAnalytics(isSignedIn);
  const [wasSignedIn, setWasSignedIn] = useState(false);
  if (isSignedIn && !wasSignedIn) setWasSignedIn(true);

  if (!hasBootstrapped) {
    return (
      <>
        <DesktopTitleBar showBrand={false} />
        <StartupSplash />
      </>
    );
  }
  return (
    <MainWindowProviders>
      {isSignedOut ? (
        <>
          <DesktopTitleBar />
          <WelcomeScreen
            takesFocus={wasSignedIn}
            onPrimaryAction={handleAccountSignIn}
            onSecondaryAction={handleAccountSignIn}
          />
        </>
      ) : (
        <AppShell />
      )}
    </MainWindowProviders>
  );
}

export function MainWindowApp() {
  useEngineStateBindings();
  useHistoryAutoRefresh();
  return (
    <div className="flex h-full flex-col bg-background text-foreground">
      <ViewNet onShownAgain={focusActiveTab}>
        <Screen />
      </ViewNet>
    </div>
  );
}
