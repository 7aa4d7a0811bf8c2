/*
 * Acts out the recording of a shortcut: the old keys, a prompt to press some, the new keys, then a
 * check mark. No key press is read. The phases follow DURATIONS_MS, whose entries pair up with
 * PHASES by position, and the Record button jumps to the waiting phase through show.
 */
import { Check } from "lucide-react";
import { Button } from "../../../ui/button.tsx";
import { ShortcutKeycaps } from "../../../ui/shortcut-keycaps.tsx";
import { useDemoPhase } from "../../demos/use-demo-phase.ts";

const PHASES = ["before", "waiting", "pressed", "after"] as const;
const DURATIONS_MS = [1500, 1300, 1100, 2900];

export function OnboardingShortcutDemo() {
  const [index, show] = useDemoPhase(DURATIONS_MS);
  const phase = PHASES[index];
  // The new keys already show in pressed, but recording counts as running until after, and the
  // button is marked out of use for both phases.
  const isRecording = phase === "waiting" || phase === "pressed";
  return (
    <div className="flex min-h-12 items-center gap-2 rounded-md border py-1 pr-1.5 pl-3 text-sm">
      {phase === "waiting" ? (
        <span className="text-muted-foreground">Press your keys…</span>
      ) : (
        <ShortcutKeycaps shortcut={phase === "before" ? "Ctrl+Shift+1" : "Alt+X"} />
      )}
      {phase === "after" && <Check aria-label="Recorded" className="size-4 text-primary" />}
      <Button
        variant="secondary"
        className="ml-auto"
        outOfUse={isRecording}
        onClick={() => show(PHASES.indexOf("waiting"))}
      >
        {isRecording && <span className="size-2 animate-pulse rounded-full bg-destructive" />}
        {isRecording ? "Recording…" : "Record"}
      </Button>
    </div>
  );
}
