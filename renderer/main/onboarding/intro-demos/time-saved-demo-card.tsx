/*
 * Compares typing with dictating for three example messages, one after the other. A single phase
 * number from useDemoPhase covers the whole sequence: its remainder picks the step and its
 * quotient the example. Until an example settles, waveform bars stand where the two times will be,
 * and the saved time stays blank.
 */
import { Video } from "lucide-react";
import type { ReactNode } from "react";
import { AppMark } from "../../demos/app-mark.tsx";
import { DemoWaveformBars } from "../../demos/demo-waveform-bars.tsx";
import { useDemoPhase } from "../../demos/use-demo-phase.ts";
import { DemoCard } from "./demo-card.tsx";

const EXAMPLES = [
  {
    name: "Slack reply",
    mark: <AppMark app="Slack" />,
    typed: "1m 06s",
    spoken: "18s",
    saved: "48s",
  },
  {
    name: "Email draft",
    mark: <AppMark app="Gmail" />,
    typed: "4m 20s",
    spoken: "42s",
    saved: "3m 38s",
  },
  {
    name: "Meeting note",
    mark: <Video aria-hidden className="m-1 size-5 text-muted-foreground" />,
    typed: "28m 40s",
    spoken: "2m 10s",
    saved: "26m 30s",
  },
];

const STEPS = ["typing", "speaking", "settled"] as const;
const STEPS_MS = [1200, 1600, 2400];
/**
 * Repeats the three steps for each example, nine durations in all, so the list grows with
 * EXAMPLES. One example takes 5200 ms.
 */
const DURATIONS_MS = EXAMPLES.flatMap(() => STEPS_MS);

/**
 * The fixed height keeps the card from shifting when bars give way to text, or while the saved
 * time is still blank.
 */
function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex h-5 items-center justify-between gap-2">
      <dt className="text-muted-foreground">{label}</dt>
      <dd className="tabular-nums">{children}</dd>
    </div>
  );
}

export function TimeSavedDemoCard() {
  const [phase] = useDemoPhase(DURATIONS_MS);
  // Phase 5 gives 5 % 3 = 2, settled, and on the next line floor(5 / 3) = 1, the email draft.
  const step = STEPS[phase % STEPS.length];
  const example = EXAMPLES[Math.floor(phase / STEPS.length)];
  // Covers a phase past the end of the list. It has to stay below the hook, which must run on each
  // render.
  if (!example) return null;
  const isSettled = step === "settled";
  return (
    <DemoCard
      title={
        <>
          {example.mark}
          {example.name}
        </>
      }
    >
      <dl className="grid gap-2">
        <Row label="Typing">
          {isSettled ? example.typed : <DemoWaveformBars active count={8} />}
        </Row>
        <Row label="With Tovrin">
          {isSettled ? (
            example.spoken
          ) : (
            <span className="text-primary">
              <DemoWaveformBars active={step === "speaking"} />
            </span>
          )}
        </Row>
        <Row label="Time saved">
          {isSettled && <span className="font-medium text-primary text-sm">{example.saved}</span>}
        </Row>
      </dl>
    </DemoCard>
  );
}
