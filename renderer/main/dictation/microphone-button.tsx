import { clsx } from "clsx";
import { Mic, Square } from "lucide-react";
import { FOCUS_RING } from "../../ui/focus-ring.ts";
import { pressToggle } from "../../ui/press-toggle.ts";
import { useDictationSnapshotStore } from "../state/dictation-snapshot-store.ts";

const LISTENING_STATES = ["recording-transcription", "recording-dictation"];

/** A recording for Copilot is none: the button then shows the way to a dictation. */
export const isListening = (micDataState: string) => LISTENING_STATES.includes(micDataState);

export function MicrophoneButton({ onPress }: { onPress: () => void }) {
  const { micDataState, micDisabled, micAriaBusy, micAriaLabel, micTitle } =
    useDictationSnapshotStore((store) => store.dictationSnapshot);
  const isRecording = isListening(micDataState);
  const Icon = isRecording ? Square : Mic;
  return (
    <button
      type="button"
      // Not disabled: whoever ended a recording by keyboard would lose his place with the press.
      aria-disabled={micDisabled}
      aria-busy={micAriaBusy === "true"}
      aria-label={micAriaLabel}
      title={micTitle}
      onClick={() => !micDisabled && pressToggle(onPress)}
      className={clsx(
        "grid size-20 place-content-center rounded-full transition",
        FOCUS_RING,
        micDisabled && "bg-secondary text-muted-foreground",
        isRecording && "bg-destructive text-destructive-foreground ring-8 ring-destructive/15",
        !micDisabled && !isRecording && "bg-primary text-primary-foreground hover:brightness-110",
      )}
    >
      <Icon className={clsx("size-8", isRecording && "fill-current")} />
    </button>
  );
}
