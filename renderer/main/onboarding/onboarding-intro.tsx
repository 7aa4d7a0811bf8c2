/*
 * Greets the user and offers the way into the walkthrough, with the text and its button in one
 * column and the animated demos in a wider one beside it. The button takes the focus and calls
 * walkthrough.continue.
 */
import { Button } from "../../ui/button.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { getDisplayFirstName, mainViewStore } from "../state/main-view-store.ts";
import { OnboardingIntroDemoGrid } from "./intro-demos/onboarding-intro-demo-grid.tsx";
import { StepColumns } from "./step-columns.tsx";
import { StepHeading } from "./step-heading.tsx";
import { walkthrough } from "./walkthrough-store.ts";

export function OnboardingIntro() {
  // When this comes out empty, the greeting line is left out altogether, so there is no "Hey"
  // without a name.
  const firstName = mainViewStore((view) => getDisplayFirstName(view.displayName));
  return (
    <StepColumns className="max-w-5xl min-[700px]:grid-cols-[2fr_3fr]">
      <div className="grid justify-items-start gap-6">
        {firstName && (
          <DescriptionText className="text-base">{`Hey, ${firstName}.`}</DescriptionText>
        )}
        <StepHeading
          title="Tovrin saves you hours of typing."
          description="Get more done without the effort."
        />
        <Button autoFocus size="lg" onClick={walkthrough.continue}>
          Let's begin
        </Button>
      </div>
      <OnboardingIntroDemoGrid />
    </StepColumns>
  );
}
