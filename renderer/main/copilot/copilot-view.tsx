import { TabPanel } from "../layout/tab-panel.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { mainViewStore } from "../state/main-view-store.ts";

export interface CopilotViewProps {
  onFeatureLockSignIn: () => void;
}

export default function CopilotView(_props: CopilotViewProps) {
  const isActive = mainViewStore((view) => view.activeTab === "copilot");
  return (
    <TabPanel active={isActive} id="view-copilot" role="tabpanel" aria-labelledby="tab-copilot">
      <DescriptionText className="m-auto">Copilot can't be opened from here yet.</DescriptionText>
    </TabPanel>
  );
}
