import { lazy, type ReactNode, Suspense, useEffect } from "react";
import { handleAccountSignIn } from "./account/account-actions.ts";
import { AppUpdateBanner } from "./account/app-update-banner.tsx";
import { AppShell } from "./app-shell.tsx";
import { useBootstrapStore } from "./bootstrap-main-window.ts";
import { DesktopTitleBar } from "./desktop-title-bar.tsx";
import { useHistoryAutoRefresh } from "./history/use-history-auto-refresh.ts";
import { reportStartupMilestone } from "./startup-report.ts";
import { StartupSplash } from "./startup-splash.tsx";
import { mainViewStore } from "./state/main-view-store.ts";
import { useTabViewedAnalytics } from "./state/ui-analytics.ts";
import { useEngineStateBindings } from "./state/use-engine-state-bindings.ts";

const Toaster = lazy(() => import("../ui/toaster.tsx"));
const WelcomeScreen = lazy(() => import("./welcome/welcome-screen.tsx"));

function MainWindowProviders({ children }: { children: ReactNode }) {
  useEffect(() => reportStartupMilestone("main-ui-interactive"), []);
  return (
    <>
      <AppUpdateBanner />
      {children}
      <Suspense>
        <Toaster />
      </Suspense>
    </>
  );
}

function Screen() {
  const hasBootstrapped = useBootstrapStore((store) => store.hasBootstrapped);
  const isSignedOut = mainViewStore((view) => view.tabLocks.dictation);
  useTabViewedAnalytics(hasBootstrapped && !isSignedOut);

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
          <Suspense>
            <WelcomeScreen
              onPrimaryAction={handleAccountSignIn}
              onSecondaryAction={handleAccountSignIn}
            />
          </Suspense>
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
      <Screen />
    </div>
  );
}
