import type { ReactNode } from "react";
import { FeatureLockOverlay } from "../layout/feature-lock-overlay.tsx";
import { TabPanel } from "../layout/tab-panel.tsx";
import { type MainTabId, mainViewStore } from "../state/main-view-store.ts";
import { handleFeatureLockSignIn } from "./account-actions.ts";

interface SignedInTabProps {
  tab: MainTabId;
  name: string;
  /** What somebody who is not signed in reads in its place. */
  description: string;
  children: ReactNode;
}

/** The panel of a tab that is there for those who have signed in. */
export function SignedInTab({ tab, name, description, children }: SignedInTabProps) {
  const isActive = mainViewStore((view) => view.activeTab === tab);
  const isLocked = mainViewStore((view) => view.tabLocks[tab]);
  return (
    <TabPanel active={isActive} id={`view-${tab}`} role="tabpanel" aria-labelledby={`tab-${tab}`}>
      <FeatureLockOverlay
        hidden={!isLocked}
        title={`Sign in to access ${name}`}
        description={description}
        onSignIn={handleFeatureLockSignIn}
      >
        {children}
      </FeatureLockOverlay>
    </TabPanel>
  );
}
