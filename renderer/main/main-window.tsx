import { useEffect } from "react";
import { Button } from "../ui/button.tsx";
import { InlineStatusAlert } from "../ui/inline-status-alert.tsx";
import { DesktopTitleBar, ProductBrand } from "./desktop-title-bar.tsx";
import { DictationHome } from "./dictation-home.tsx";
import { signOut, usePageStore } from "./page-store.ts";
import { reportStartupMilestone } from "./startup-report.ts";
import { StartupSplash } from "./startup-splash.tsx";
import { WelcomeScreen } from "./welcome-screen.tsx";

function SignedInShell() {
  const displayName = usePageStore((page) => page.authState.displayName);
  const errorText = usePageStore((page) => page.errorText);
  return (
    <>
      <DesktopTitleBar>
        <ProductBrand />
        <span className="ml-auto min-w-0 truncate text-muted-foreground text-sm">
          {displayName || "Signed in"}
        </span>
        <Button variant="ghost" size="sm" onClick={signOut}>
          Sign out
        </Button>
      </DesktopTitleBar>
      <InlineStatusAlert isError message={errorText} className="mx-auto mt-4" />
      <DictationHome />
    </>
  );
}

function SignedOutShell() {
  return (
    <>
      <DesktopTitleBar showBrand={false} />
      <WelcomeScreen />
    </>
  );
}

export function MainWindow() {
  const isLoaded = usePageStore((page) => page.isLoaded);
  const isSignedIn = usePageStore((page) => page.authState.isAuthenticated);

  useEffect(() => {
    if (isLoaded) reportStartupMilestone("main-ui-interactive");
  }, [isLoaded]);

  return (
    <div className="flex min-h-full flex-col bg-background text-foreground">
      {!isLoaded ? (
        <>
          <DesktopTitleBar showBrand={false} />
          <StartupSplash />
        </>
      ) : isSignedIn ? (
        <SignedInShell />
      ) : (
        <SignedOutShell />
      )}
    </div>
  );
}
