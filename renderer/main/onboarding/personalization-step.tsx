/*
 * Shows one page of the personalization step: where to find a setting on one side, a demo of it to
 * play with on the other. The page held in the walkthrough store selects an entry of PAGES, which
 * supplies the texts and the component to render. Nothing here changes the page; it follows the
 * store.
 */
import type { ComponentType } from "react";
import { Card } from "../../ui/card.tsx";
import { DescriptionText, SectionHeading } from "../layout/texts.tsx";
import { OnboardingCustomWordsDemo } from "./personalization-demos/onboarding-custom-words-demo.tsx";
import { OnboardingShortcutDemo } from "./personalization-demos/onboarding-shortcut-demo.tsx";
import { OnboardingToneDemo } from "./personalization-demos/onboarding-tone-demo.tsx";
import { StepColumns } from "./step-columns.tsx";
import { StepHeading } from "./step-heading.tsx";
import { type PersonalizationPage, useWalkthroughStore } from "./walkthrough-store.ts";

/**
 * hint runs straight on into place, which follows it in bold, so it has to end mid-sentence, as in
 * "Say how you write in".
 */
interface Page {
  hint: string;
  place: string;
  title: string;
  Demo: ComponentType;
}

/**
 * The Record type demands an entry for each PersonalizationPage, so a page added there without one
 * here fails to compile.
 */
const PAGES: Record<PersonalizationPage, Page> = {
  shortcuts: {
    hint: "Click Record, then press any key combo. More options in",
    place: "Settings → Hotkeys",
    title: "Choose your shortcut",
    Demo: OnboardingShortcutDemo,
  },
  words: {
    hint: "Add contacts, domain terms, and replace rules in",
    place: "Settings → Text Cleanup → Custom words",
    title: "Keep names and terms right",
    Demo: OnboardingCustomWordsDemo,
  },
  style: {
    hint: "Say how you write in",
    place: "Settings → Profile",
    title: "Assign a tone to each app",
    Demo: OnboardingToneDemo,
  },
};

export const getPageTitle = (page: PersonalizationPage): string => PAGES[page].title;

export function PersonalizationStep() {
  const page = useWalkthroughStore((store) => store.page);
  // Each page has its own component type, so a change of page unmounts the old demo. Words added
  // or tones chosen in it are back at their starting values on return.
  const { hint, place, title, Demo } = PAGES[page];
  return (
    <StepColumns className="min-[700px]:grid-cols-[4fr_5fr]">
      <div className="grid gap-6">
        <StepHeading
          title="Set it up your way"
          description="Adapts automatically. Customize anytime in settings."
        />
        <DescriptionText>
          {hint} <strong className="text-foreground">{place}</strong>
        </DescriptionText>
      </div>
      <Card className="grid gap-4 p-5">
        <SectionHeading className="text-base">{title}</SectionHeading>
        <Demo />
        <DescriptionText>This is a demonstration. Your settings stay as they are.</DescriptionText>
      </Card>
    </StepColumns>
  );
}
