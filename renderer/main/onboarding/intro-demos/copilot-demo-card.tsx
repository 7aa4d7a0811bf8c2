import "../../demos/demos.css";
import { TypedText } from "../../demos/typed-text.tsx";
import { useDemoPhase } from "../../demos/use-demo-phase.ts";
import { DemoCard } from "./demo-card.tsx";

const DURATIONS_MS = [1000, 1400, 6600];
const WAITING_TEXTS = ["Ask anything about your screen…", "Analysing your screen…"];
const ANSWER = "Card spacing feels tight. Try 16px padding and bump the CTA font to 15px.";
const TYPING_MS = 28;

export function CopilotDemoCard() {
  const [phase] = useDemoPhase(DURATIONS_MS);
  const isReading = phase === 1;
  const waitingText = WAITING_TEXTS[phase];
  return (
    <DemoCard title="Copilot" status={isReading && "Reading screen…"}>
      <div
        aria-hidden
        className="relative grid h-10 shrink-0 grid-cols-3 gap-1.5 overflow-hidden rounded-md bg-muted p-1.5 *:rounded-sm *:bg-secondary"
      >
        <span />
        <span />
        <span />
        {isReading && <span className="demo-sweep" />}
      </div>
      <p className="grid *:[grid-area:1/1]">
        {/* The answer has its room from the start. */}
        <span className="invisible">{ANSWER}</span>
        {waitingText ? (
          <span className="text-muted-foreground">{waitingText}</span>
        ) : (
          <span>
            <TypedText intervalMs={TYPING_MS}>{ANSWER}</TypedText>
          </span>
        )}
      </p>
    </DemoCard>
  );
}
