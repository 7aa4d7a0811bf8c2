import { Check, Mic } from "lucide-react";
import { classNames } from "../../ui/class-names.ts";
import { DemoWaveformBars } from "../demos/demo-waveform-bars.tsx";
import { TypedText } from "../demos/typed-text.tsx";
import { type DemoProps, useDemoPhase } from "../demos/use-demo-phase.ts";
import { HintText } from "../layout/texts.tsx";

const PHASES = ["idle", "pressing", "listening", "heard", "struck", "cleaned"] as const;
const DURATIONS_MS = [1900, 340, 3296, 500, 700, 4600];

const PROMPT = "Just start talking. Tovrin cleans the rest.";
const RAW = "so umm can you uh send me the notes today";
const CLEANED = "Can you send me the notes today?";
const TYPING_MS = 56;

export function WelcomeVoiceDemo({ shouldLoop = false }: DemoProps) {
  const [index] = useDemoPhase(DURATIONS_MS, shouldLoop);
  const phase = PHASES[index];
  const isWaiting = phase === "idle" || phase === "pressing";
  const isCleaned = phase === "cleaned";
  const isStruck = isCleaned || phase === "struck";
  return (
    <div className="grid w-full max-w-xs justify-items-center gap-3">
      <span
        className={classNames(
          "relative grid size-12 place-items-center rounded-full border bg-card text-primary transition-colors",
          (phase === "pressing" || phase === "listening") && "border-primary",
        )}
      >
        {isWaiting && (
          <>
            <span className="demo-ring" />
            <span className="demo-ring [animation-delay:0.35s]" />
          </>
        )}
        <Mic className="size-5" />
      </span>
      <span className={phase === "listening" ? "text-primary" : "invisible"}>
        <DemoWaveformBars active={phase === "listening"} />
      </span>
      <p
        className={classNames(
          "w-full text-center text-sm leading-relaxed line-through decoration-transparent transition-colors duration-200",
          (isWaiting || isStruck) && "text-muted-foreground",
          isStruck && "decoration-current",
        )}
      >
        {isWaiting && PROMPT}
        {phase === "listening" && <TypedText intervalMs={TYPING_MS}>{RAW}</TypedText>}
        {(phase === "heard" || isStruck) && RAW}
      </p>
      <div className={isCleaned ? "fade-in-0 animate-in duration-200" : "invisible"}>
        <p className="flex items-center gap-2 rounded-lg border border-primary bg-card px-3 py-2 text-sm">
          <Check className="size-4 text-primary" />
          {CLEANED}
        </p>
        <HintText className="mt-2 text-center">Cleaned up by Tovrin</HintText>
      </div>
    </div>
  );
}
