/*
 * Shows in one line whether dictation is ready, running, just done or blocked, with a button for
 * the blocked case. The engine's snapshot decides between busy and resting, and the capability
 * snapshot tells what would stop a press. A blocker is shown only at rest, so it never covers a
 * running recording or the "Done" flash.
 */
import { clsx } from "clsx";
import { useEffect, useState } from "react";
import { Button } from "../../ui/button.tsx";
import { isMendedInSettings, mend, type StartBlocker } from "../onboarding/start-remedy.ts";
import { useDictationSnapshotStore } from "../state/dictation-snapshot-store.ts";
import { getDisplayFirstName, mainViewStore } from "../state/main-view-store.ts";
import { planDictation, useVoiceCapabilityStore } from "../state/voice-capability-store.ts";
import { isListening } from "./microphone-button.tsx";
import { PulsingDot } from "./pulsing-dot.tsx";
import { useDoneFlash } from "./use-done-flash.ts";

/**
 * Partial on purpose: a blocker code without an entry falls back to UNKNOWN_CAUSE.
 */
const CAUSES: Partial<Record<StartBlocker["code"], string>> = {
  "transcription-model": "The dictation model isn't on this computer yet.",
  "microphone-permission": "Tovrin may not use the microphone yet.",
  "accessibility-permission": "Your shortcut needs Accessibility access.",
  "input-monitoring-permission": "Your shortcut needs Input Monitoring.",
};
const UNKNOWN_CAUSE = "Tovrin can't tell whether it would hear you.";

/** Whether anything has been spoken or processed since the view came up. */
function useHasStarted(statusState: string): boolean {
  const [hasStarted, setHasStarted] = useState(false);
  // Goes one way only: once the state has left idle, the greeting with the name stays away until
  // the component is mounted anew.
  useEffect(() => {
    if (statusState !== "idle") setHasStarted(true);
  }, [statusState]);
  return hasStarted;
}

/** What keeps a press from being heard; undefined until it is known whether anything does. */
function useStartBlocker(): StartBlocker | null | undefined {
  const snapshot = useVoiceCapabilityStore((store) => store.snapshot);
  // Nobody is signed in for the moment in which this view comes or goes.
  if (!snapshot?.auth.authenticated) return undefined;
  // Three answers leave this hook: undefined for not known yet, null for nothing in the way, or
  // the blocker. Callers must not fold undefined into null, or "Ready" would show before anything
  // is known.
  const plan = planDictation(snapshot, "transcribe");
  return plan.ready ? null : plan.blocker;
}

function Remedy({ blocker }: { blocker: StartBlocker }) {
  const retry = blocker.action === "request-permission" ? "Allow" : "Check again";
  return (
    <Button variant="link" className="h-auto p-0" onClick={() => mend(blocker)}>
      {isMendedInSettings(blocker) ? "Open settings" : retry}
    </Button>
  );
}

export function DictationStatus() {
  const { statusState, micDataState } = useDictationSnapshotStore(
    (store) => store.dictationSnapshot,
  );
  const firstName = getDisplayFirstName(mainViewStore((view) => view.displayName));
  const hasStarted = useHasStarted(statusState);
  const isDone = useDoneFlash();
  const blocker = useStartBlocker();
  const isRecording = isListening(micDataState);
  const isBusy = isRecording || statusState === "processing";
  // Done counts as not resting, so a blocker's button and grey dot wait until the flash is over.
  const isResting = !isBusy && !isDone;

  const ready = !hasStarted && firstName ? `Ready, ${firstName}` : "Ready";
  // For example, the code "microphone-permission" gives its sentence from CAUSES, while no blocker
  // gives "Ready, Ana" before the first dictation and "Ready" afterwards.
  const resting = blocker ? (CAUSES[blocker.code] ?? UNKNOWN_CAUSE) : ready;
  const color = isRecording ? "bg-destructive" : isResting && blocker ? "bg-control" : "bg-primary";
  // While the blocker is unknown the resting row is invisible but keeps its height, so nothing
  // below it moves when the answer comes.
  return (
    <div
      className={clsx("flex items-center gap-2", isResting && blocker === undefined && "invisible")}
    >
      <p
        role="status"
        className={clsx(
          "flex items-center gap-2",
          isRecording || isDone ? "font-semibold" : "font-medium",
        )}
      >
        <PulsingDot isPulsing={isBusy} className={color} />
        {isDone ? "Done" : isBusy ? "Listening…" : resting}
      </p>
      {isResting && blocker && <Remedy blocker={blocker} />}
    </div>
  );
}
