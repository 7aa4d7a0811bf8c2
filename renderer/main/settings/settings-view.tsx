import { TabPanel } from "../layout/tab-panel.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { mainViewStore } from "../state/main-view-store.ts";

export interface SettingsViewProps {
  onFeatureLockSignIn: () => void;
  onAccountSignIn: () => void;
  onMeetingHistory: () => void;
  onReplayTutorial: () => void;
}

export default function SettingsView(_props: SettingsViewProps) {
  const isActive = mainViewStore((view) => view.activeTab === "settings");
  return (
    <TabPanel active={isActive} id="view-settings" role="tabpanel" aria-labelledby="tab-settings">
      <DescriptionText className="m-auto">There are no settings pages yet.</DescriptionText>
    </TabPanel>
  );
}
