import { clsx } from "clsx";
import { useEffect, useState } from "react";
import { useDictationSnapshotStore } from "../state/dictation-snapshot-store.ts";
import { getDisplayFirstName, mainViewStore } from "../state/main-view-store.ts";
import { isListening } from "./microphone-button.tsx";
import { PulsingDot } from "./pulsing-dot.tsx";
import { useDoneFlash } from "./use-done-flash.ts";

/** Whether anything has been spoken or processed since the view came up. */
function useHasStarted(statusState: string): boolean {
  const [hasStarted, setHasStarted] = useState(false);
  useEffect(() => {
    if (statusState !== "idle") setHasStarted(true);
  }, [statusState]);
  return hasStarted;
}

export function DictationStatus() {
  const { statusState, micDataState } = useDictationSnapshotStore(
    (store) => store.dictationSnapshot,
  );
  const firstName = getDisplayFirstName(mainViewStore((view) => view.displayName));
  const hasStarted = useHasStarted(statusState);
  const isDone = useDoneFlash();
  const isRecording = isListening(micDataState);
  const isBusy = isRecording || statusState === "processing";

  const ready = !hasStarted && firstName ? `Ready, ${firstName}` : "Ready";
  return (
    <p
      role="status"
      className={clsx(
        "flex items-center gap-2",
        isRecording || isDone ? "font-semibold" : "font-medium",
      )}
    >
      <PulsingDot isPulsing={isBusy} className={isRecording ? "bg-destructive" : "bg-primary"} />
      {isDone ? "Done" : isBusy ? "Listening…" : ready}
    </p>
  );
}
