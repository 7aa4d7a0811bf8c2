import { LoaderCircle } from "lucide-react";
import { useEffect, useRef } from "react";
import type { VoiceStartPlan } from "../../../src/shared/voice-capability/voice-start.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { ALLOW_BLUR } from "./practice-field.tsx";
import { StepHeading } from "./step-heading.tsx";

interface PracticeBlockerCardProps {
  blocker: Extract<VoiceStartPlan, { ready: false }>["blocker"];
  isRetrying: boolean;
  onRetry: () => void;
}

export function PracticeBlockerCard({ blocker, isRetrying, onRetry }: PracticeBlockerCardProps) {
  const button = useRef<HTMLButtonElement>(null);
  // The intro's button has gone with the intro; one in the footer is still there.
  useEffect(() => {
    if (document.activeElement === document.body) button.current?.focus();
  }, []);
  return (
    <div className="mx-auto grid w-full max-w-lg gap-6">
      <StepHeading title="Cloud practice isn't ready yet" description={blocker.message} />
      <DescriptionText>
        Onboarding uses Tovrin Cloud and does not require a local model download.
      </DescriptionText>
      <Card className="grid justify-items-start gap-4 p-5">
        <DescriptionText>
          Fix the issue, then retry this practice. You can also skip it and continue setup.
        </DescriptionText>
        <Button
          {...ALLOW_BLUR}
          ref={button}
          variant="outline"
          outOfUse={isRetrying}
          onClick={onRetry}
        >
          {isRetrying && <LoaderCircle className="size-4 animate-spin" />}
          {isRetrying
            ? "Checking…"
            : blocker.action === "request-permission"
              ? "Allow and retry"
              : "Retry"}
        </Button>
      </Card>
    </div>
  );
}
