import { CardHeading, DescriptionText } from "../layout/texts.tsx";
import { StepHeading } from "./step-heading.tsx";
import { type PersonalizationPage, useWalkthroughStore } from "./walkthrough-store.ts";

const PAGES: Record<PersonalizationPage, { hint: string; place: string; title: string }> = {
  shortcuts: {
    hint: "Click Record, then press any key combo. More options in",
    place: "Settings → Hotkeys",
    title: "Choose your shortcut",
  },
  words: {
    hint: "Add contacts, domain terms, and replace rules in",
    place: "Settings → Text Cleanup → Custom words",
    title: "Keep names and terms right",
  },
  style: {
    hint: "Per-app tone mappings are saved in",
    place: "Settings → Profile",
    title: "Assign a tone to each app",
  },
};

export function PersonalizationStep() {
  const page = useWalkthroughStore((store) => store.page);
  const { hint, place, title } = PAGES[page];
  return (
    <div className="mx-auto grid w-full max-w-4xl items-center gap-10 md:grid-cols-2">
      <div className="grid gap-6">
        <StepHeading
          title="Set it up your way"
          description="Adapts automatically. Customize anytime in settings."
        />
        <DescriptionText>
          {hint} <strong className="text-foreground">{place}</strong>
        </DescriptionText>
      </div>
      <CardHeading>{title}</CardHeading>
    </div>
  );
}
