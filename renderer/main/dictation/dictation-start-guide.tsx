/*
 * Draws a static introduction in four steps: click a field, hold the shortcut, speak, review. The
 * shortcut from the caller appears only in the second step, once as keycaps and once for the hint
 * below them.
 */
import { Keyboard, type LucideIcon, MessageSquareText, Mic, MousePointerClick } from "lucide-react";
import type { ReactNode } from "react";
import { ShortcutKeycaps } from "../../ui/shortcut-keycaps.tsx";
import { FirstKeyHint } from "../layout/first-key-hint.tsx";
import { CardHeading, DescriptionText, RowDescription, RowTitle } from "../layout/texts.tsx";

interface StepProps {
  icon: LucideIcon;
  /**
   * Carries its own number, as in "2. Hold your shortcut": whoever moves or adds a step renumbers
   * the titles by hand.
   */
  title: string;
  /**
   * Mostly a sentence, but the shortcut step passes elements, so this cannot be narrowed to a
   * string.
   */
  children: ReactNode;
}

/**
 * The icon is renamed to a capital because JSX takes a lowercase tag for an HTML element. The
 * result is a list item and belongs directly in the ordered list.
 */
function Step({ icon: Icon, title, children }: StepProps) {
  return (
    <li className="grid content-start gap-1">
      <Icon className="mb-1 size-5 text-primary" />
      <RowTitle className="text-sm">{title}</RowTitle>
      <RowDescription>{children}</RowDescription>
    </li>
  );
}

/** For whoever has not dictated yet. */
export function DictationStartGuide({ shortcut }: { shortcut: string }) {
  return (
    <section className="grid gap-6 rounded-xl border p-5">
      <div className="grid gap-1">
        <CardHeading>Dictate into any app</CardHeading>
        <DescriptionText>
          Try it in a message, email, or document. You can leave Tovrin in the background.
        </DescriptionText>
      </div>
      <ol className="grid gap-5 sm:grid-cols-2 md:grid-cols-4">
        <Step icon={MousePointerClick} title="1. Click a text field">
          Place your cursor where you want the words to appear.
        </Step>
        <Step icon={Keyboard} title="2. Hold your shortcut">
          <div className="grid justify-items-start gap-1">
            <ShortcutKeycaps shortcut={shortcut} size="compact" />
            <FirstKeyHint shortcut={shortcut} />
          </div>
        </Step>
        <Step icon={Mic} title="3. Speak, then release">
          Speak naturally. Release the keys when you finish.
        </Step>
        <Step icon={MessageSquareText} title="4. Review your text">
          Your words appear in the text field. Recent requests will appear here.
        </Step>
      </ol>
    </section>
  );
}
