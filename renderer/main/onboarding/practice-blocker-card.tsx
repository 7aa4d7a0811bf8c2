/*
 * Stands in for a practice that can't start, says why and offers one action to mend it. The
 * blocker supplies the message and decides the button's label, while the capability store tells
 * whether the practice is local, which affects the title and the note about the cloud. A click
 * passes the blocker to mend, and the button shows a spinner while the store is refreshing.
 */
import { LoaderCircle } from "lucide-react";
import { useEffect, useRef } from "react";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { isHeardHere, useVoiceCapabilityStore } from "../state/voice-capability-store.ts";
import { ALLOW_BLUR } from "./practice-field.tsx";
import { isMendedInSettings, mend, type StartBlocker } from "./start-remedy.ts";
import { StepHeading } from "./step-heading.tsx";

/**
 * The settings test comes first, so a blocker mended there gets that label whatever its action is.
 */
function getActionLabel(blocker: StartBlocker): string {
  if (isMendedInSettings(blocker)) return "Open settings";
  return blocker.action === "request-permission" ? "Allow and retry" : "Retry";
}

function getTexts({ code }: StartBlocker, isLocal: boolean): { title: string; advice: string } {
  // Comes before the local or cloud wording, so this title is the same in both cases.
  if (code === "settings-required") {
    const advice = "You can skip this practice, or choose Cloud in Settings.";
    return { title: "Copilot needs the cloud", advice };
  }
  return {
    title: isLocal ? "This practice isn't ready yet" : "Cloud practice isn't ready yet",
    advice: "Fix the issue, then retry this practice. You can also skip it and continue setup.",
  };
}

export function PracticeBlockerCard({ blocker }: { blocker: StartBlocker }) {
  const { snapshot, isRefreshing } = useVoiceCapabilityStore();
  const button = useRef<HTMLButtonElement>(null);
  // The intro's button has gone with the intro; one in the footer is still there.
  useEffect(() => {
    // The focus falls back to the body when the element that had it is removed. Anything else that
    // holds it keeps it. This runs on mount only, so a later refresh doesn't pull the focus here.
    if (document.activeElement === document.body) button.current?.focus();
  }, []);
  // Stays false until there is a snapshot, so the card starts with the cloud wording and its note.
  const isLocal = snapshot !== null && isHeardHere(snapshot);
  const { title, advice } = getTexts(blocker, isLocal);
  return (
    <div className="mx-auto grid w-full max-w-lg gap-6">
      <StepHeading title={title} description={blocker.message} />
      {!isLocal && (
        <DescriptionText>
          Onboarding uses Tovrin Cloud and does not require a local model download.
        </DescriptionText>
      )}
      <Card className="grid justify-items-start gap-4 p-5">
        <DescriptionText>{advice}</DescriptionText>
        <Button
          {...ALLOW_BLUR}
          ref={button}
          variant="outline"
          outOfUse={isRefreshing}
          onClick={() => mend(blocker)}
        >
          {isRefreshing && <LoaderCircle className="size-4 animate-spin" />}
          {isRefreshing ? "Checking…" : getActionLabel(blocker)}
        </Button>
      </Card>
    </div>
  );
}
