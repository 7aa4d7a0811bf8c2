import { clsx } from "clsx";
import { Check, Copy, LoaderCircle, Mic, Square } from "lucide-react";
import { lazy, Suspense } from "react";
import { callEngineCommand } from "../../../src/shared/engine/engine-client.ts";
import { getUserFacingError } from "../../../src/shared/errors/user-facing-error.ts";
import { Button } from "../../ui/button.tsx";
import { InlineStatusAlert } from "../../ui/inline-status-alert.tsx";
import { ShortcutKeycaps } from "../../ui/shortcut-keycaps.tsx";
import { useDictationSnapshotStore } from "../state/dictation-snapshot-store.ts";
import { useShortcuts } from "../state/use-shortcuts.ts";
import { requestToggleRecording } from "../state/voice-commands.ts";

// Dictating needs neither the list nor what it is made of.
const RecentRequests = lazy(() => import("./recent-requests.tsx"));

const LISTENING_STATES = ["recording-transcription", "recording-dictation"];

function MicrophoneButton() {
  const { micDataState, micDisabled, micAriaBusy, micAriaLabel, micTitle } =
    useDictationSnapshotStore((store) => store.dictationSnapshot);
  const isListening = LISTENING_STATES.includes(micDataState);
  const Icon = micDisabled ? LoaderCircle : isListening ? Square : Mic;
  return (
    <button
      type="button"
      disabled={micDisabled}
      aria-busy={micAriaBusy === "true"}
      aria-label={micAriaLabel}
      title={micTitle}
      onClick={() => requestToggleRecording("transcription").catch(() => {})}
      className={clsx(
        "grid size-20 place-content-center rounded-full outline-none transition focus-visible:outline-2 focus-visible:outline-ring focus-visible:outline-offset-4",
        micDisabled && "bg-secondary text-muted-foreground",
        isListening && "bg-destructive text-destructive-foreground ring-8 ring-destructive/20",
        !micDisabled && !isListening && "bg-primary text-primary-foreground hover:brightness-110",
      )}
    >
      <Icon
        className={clsx(
          "size-8",
          // In steps: a smooth pulse would have the window drawn 60 times a second all along.
          isListening &&
            "fill-current motion-safe:animate-pulse motion-safe:[animation-timing-function:steps(8)]",
          micDisabled && "motion-safe:animate-spin",
        )}
      />
    </button>
  );
}

/** The engine's texts are mostly sentences for the user, but some come straight from the system. */
function describeEngineError(errorMessage: string): string {
  if (!errorMessage) return "";
  const { code, title, message } = getUserFacingError(errorMessage, { operation: "dictation" });
  return code === "ACTION_FAILED" ? errorMessage : `${title}. ${message}`;
}

function DictationPanel() {
  const { statusText, errorMessage } = useDictationSnapshotStore(
    (store) => store.dictationSnapshot,
  );
  const shortcut = useShortcuts()?.baseAssistantHotkey;
  return (
    <section aria-label="Dictation" className="flex flex-col items-center">
      <MicrophoneButton />
      <p role="status" className="mt-4 font-medium">
        {statusText === "Idle" ? "Ready" : statusText}
      </p>
      {shortcut && (
        <p className="mt-2 flex flex-wrap items-center justify-center gap-x-2 gap-y-1 text-muted-foreground text-sm">
          Hold <ShortcutKeycaps shortcut={shortcut} /> in any application, speak, then release.
        </p>
      )}
      <InlineStatusAlert isError className="mt-4" message={describeEngineError(errorMessage)} />
    </section>
  );
}

function LastText() {
  const { lastText, copyDisabled, copyButtonCopied, copyTitle } = useDictationSnapshotStore(
    (store) => store.dictationSnapshot,
  );
  if (copyDisabled) return null;
  const Icon = copyButtonCopied ? Check : Copy;
  return (
    <section
      aria-label="Last text"
      className="flex items-start gap-2 rounded-xl border bg-card py-3 pr-2 pl-4"
    >
      <p className="max-h-40 flex-1 overflow-y-auto whitespace-pre-wrap py-1.5 text-[15px] leading-relaxed [overflow-wrap:anywhere]">
        {lastText}
      </p>
      <Button
        variant="ghost"
        size="icon"
        aria-label={copyTitle}
        title={copyTitle}
        onClick={() => callEngineCommand("copyLastTranscription").catch(() => {})}
      >
        <Icon className="size-4" />
      </Button>
    </section>
  );
}

export function DictationHomeView() {
  return (
    <div className="mx-auto flex w-full max-w-2xl flex-col gap-8 px-6 pt-8 pb-10">
      <DictationPanel />
      <LastText />
      <Suspense>
        <RecentRequests />
      </Suspense>
    </div>
  );
}
