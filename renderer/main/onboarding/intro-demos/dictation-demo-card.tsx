/*
 * Plays a dictation in three phases taken from useDemoPhase: a prompt, a recording with waveform
 * bars, then the raw words and the cleaned sentence typed out. The phase number indexes both
 * DURATIONS_MS and STATUSES, so the two lists must keep the same order and length. Invisible
 * copies of the final texts share a grid cell with whatever is showing, so they hold the space
 * before the result appears.
 */
import { clsx } from "clsx";
import { DemoWaveformBars } from "../../demos/demo-waveform-bars.tsx";
import { TypedText } from "../../demos/typed-text.tsx";
import { useDemoPhase } from "../../demos/use-demo-phase.ts";
import { DemoCard } from "./demo-card.tsx";

const DURATIONS_MS = [1200, 2800, 5500];
const STATUSES = ["Ready", "Recording", "Done"];
const RAW = "so um the meeting got pushed to uh thursday afternoon";
const CLEAN = "The meeting got pushed to Thursday afternoon.";
const TYPING_MS = 30;

export function DictationDemoCard() {
  const [phase] = useDemoPhase(DURATIONS_MS);
  // Phase 0 has no flag of its own: it is what remains when neither flag is set, which gives the
  // dot its idle colour.
  const isRecording = phase === 1;
  const isDone = phase === 2;
  return (
    <DemoCard
      title="Dictation"
      status={
        <span className="flex items-center gap-1.5">
          <span
            className={clsx(
              "size-1.5 rounded-full",
              isRecording ? "animate-pulse bg-destructive" : isDone ? "bg-primary" : "bg-control",
            )}
          />
          {STATUSES[phase]}
        </span>
      }
    >
      <p className="grid text-muted-foreground *:[grid-area:1/1]">
        <em className={clsx(!isDone && "invisible")}>{RAW}</em>
        {phase === 0 && <span>Press shortcut to start</span>}
        {isRecording && (
          <span className="text-primary">
            <DemoWaveformBars active />
          </span>
        )}
      </p>
      <p className="grid *:[grid-area:1/1]">
        <span className="invisible">{CLEAN}</span>
        {isDone ? (
          <span>
            <TypedText intervalMs={TYPING_MS}>{CLEAN}</TypedText>
          </span>
        ) : (
          <span className="text-muted-foreground">Clean text appears here…</span>
        )}
      </p>
    </DemoCard>
  );
}
