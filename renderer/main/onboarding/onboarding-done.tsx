/*
 * Closes the walkthrough with a heading, two ways on and a reminder of what the app offers. The
 * main button takes the focus, so Enter is enough to call walkthrough.start; the other button
 * calls walkthrough.replay. Both functions are passed as bare references, so they get the click
 * event as their argument and can't rely on being called as methods of walkthrough.
 */
import { Bot, type LucideIcon, Mic, RotateCcw, SlidersHorizontal } from "lucide-react";
import { Button } from "../../ui/button.tsx";
import { DescriptionText, SectionHeading } from "../layout/texts.tsx";
import { StepHeading } from "./step-heading.tsx";
import { walkthrough } from "./walkthrough-store.ts";

/**
 * Shown in this order. The title doubles as the React key, so titles must stay distinct. The first
 * item is a component and is unpacked under a capitalised name, because JSX takes a lower-case tag
 * for an HTML element.
 */
const CARDS: readonly [icon: LucideIcon, title: string, body: string][] = [
  [Mic, "Dictation", "Press your shortcut and start talking. Text appears wherever you type."],
  [Bot, "AI replies", "Copilot drafts replies in context — WhatsApp, Slack, email, anything."],
  [
    SlidersHorizontal,
    "Personalised",
    "Text cleanup, tone per app, and custom vocabulary — all set to your preferences.",
  ],
];

export function OnboardingDone() {
  return (
    <div className="mx-auto grid w-full max-w-4xl justify-items-center gap-10 text-center">
      <StepHeading title="You’re all set" description="Tovrin is ready wherever you work." />
      <div className="flex flex-wrap justify-center gap-3">
        <Button autoFocus size="lg" onClick={walkthrough.start}>
          Start using Tovrin
        </Button>
        <Button size="lg" variant="ghost" onClick={walkthrough.replay}>
          <RotateCcw className="size-4" />
          Replay tutorial
        </Button>
      </div>
      <ul className="grid gap-8 text-left min-[700px]:grid-cols-3">
        {CARDS.map(([Icon, title, body]) => (
          <li key={title} className="grid content-start gap-2">
            <Icon aria-hidden className="size-5 text-primary" />
            <SectionHeading className="text-base">{title}</SectionHeading>
            <DescriptionText>{body}</DescriptionText>
          </li>
        ))}
      </ul>
    </div>
  );
}
