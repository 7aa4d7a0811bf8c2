import { TabPanel } from "../layout/tab-panel.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { type HistoryTabId, mainViewStore } from "../state/main-view-store.ts";

export interface HistoryViewProps {
  onFeatureLockSignIn: () => void;
  onSelectHistoryTab: (tab: HistoryTabId) => void;
}

export default function HistoryView(_props: HistoryViewProps) {
  const isActive = mainViewStore((view) => view.activeTab === "history");
  return (
    <TabPanel active={isActive} id="view-history" role="tabpanel" aria-labelledby="tab-history">
      <DescriptionText className="m-auto">The whole history can't be shown yet.</DescriptionText>
    </TabPanel>
  );
}
