import { Button } from "../../ui/button.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { getDisplayFirstName, mainViewStore } from "../state/main-view-store.ts";
import { StepHeading } from "./step-heading.tsx";
import { walkthrough } from "./walkthrough-store.ts";

export function OnboardingIntro() {
  const firstName = mainViewStore((view) => getDisplayFirstName(view.displayName));
  return (
    <div className="mx-auto grid w-full max-w-5xl items-center gap-12 md:grid-cols-2">
      <div className="grid justify-items-start gap-6">
        {firstName && (
          <DescriptionText className="text-base">{`Hey, ${firstName}.`}</DescriptionText>
        )}
        <StepHeading
          title="Tovrin saves you hours of typing."
          description="Get more done without the effort."
        />
        <Button size="lg" onClick={walkthrough.continue}>
          Let's begin
        </Button>
      </div>
    </div>
  );
}
