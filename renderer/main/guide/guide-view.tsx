import { ArrowLeft } from "lucide-react";
import { Button } from "../../ui/button.tsx";
import { TabPanel } from "../layout/tab-panel.tsx";
import { PageTitle } from "../layout/texts.tsx";

export interface GuideViewProps {
  active: boolean;
  /** The shortcuts as people read them; empty when there is none. */
  transcriptionHotkeyText: string;
  copilotHotkeyText: string;
  onBack: () => void;
  onOpenSettings: () => void;
}

export default function GuideView({ active, onBack }: GuideViewProps) {
  return (
    <TabPanel active={active} id="view-how-it-works" aria-labelledby="tab-dictation">
      <div className="mx-auto grid w-full max-w-4xl justify-items-start gap-6 px-6 py-8">
        <Button variant="ghost" size="sm" onClick={onBack}>
          <ArrowLeft className="size-4" />
          Back to Dictation
        </Button>
        <PageTitle>How Tovrin works</PageTitle>
      </div>
    </TabPanel>
  );
}
