import { useEffect, useState } from "react";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { InlineStatusAlert } from "../../ui/inline-status-alert.tsx";
import { useRequestHistoryPage } from "../history/history-queries.ts";
import { loadOnDemand } from "../layout/load-on-demand.tsx";
import { describeEngineError } from "../state/describe-engine-error.ts";
import { useDictationSnapshotStore } from "../state/dictation-snapshot-store.ts";
import { requestToggleRecording } from "../state/voice-commands.ts";
import { DictationStatus } from "./dictation-status.tsx";
import { HomeBannerCard } from "./home-banner-card.tsx";
import { MicrophoneButton } from "./microphone-button.tsx";
import { RECENT_REQUEST_COUNT } from "./recent-request-count.ts";
import { ShortcutRow } from "./shortcut-row.tsx";
import { UsageTiles } from "./usage-tiles.tsx";

// Dictating needs neither the list nor what it is made of.
const RecentRequestsList = loadOnDemand(() => import("./recent-requests-list.tsx"));

/** Why the last press of the button never reached the engine, which tells its own failures. */
function useMicrophonePress() {
  const [pressError, setPressError] = useState("");
  const snapshot = useDictationSnapshotStore((store) => store.dictationSnapshot);
  // The engine speaks again: it can be asked once more.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it decides when
  useEffect(() => setPressError(""), [snapshot]);
  const press = async () => {
    setPressError("");
    const trigger = {
      source: "ui-button",
      event: "ui-mic-toggle",
      hotkey: "",
      triggeredAtMs: Date.now(),
    };
    const { micDataState } = useDictationSnapshotStore.getState().dictationSnapshot;
    // Naming a task would turn a question for Copilot into a dictation, with the microphone still on.
    const mode = micDataState.startsWith("recording") ? null : "transcription";
    try {
      await requestToggleRecording(mode, trigger);
    } catch (error) {
      const { statusState } = useDictationSnapshotStore.getState().dictationSnapshot;
      // A late answer while it works already is none.
      if (statusState === "idle") setPressError(describeEngineError(errorMessage(error)));
    }
  };
  return [pressError, press] as const;
}

/**
 * A failed request stands at the top of the list with its cause, and one that was only not rewritten
 * says so there. That needs no second place: nor does it once a retry has worked or the request is
 * deleted.
 */
function useIsTold(errorMessage: string): boolean {
  const newest = useRequestHistoryPage(RECENT_REQUEST_COUNT, 0).data?.items[0];
  const [toldMessage, setToldMessage] = useState("");
  const cause = newest?.errorMessage || newest?.warningMessage;
  const isInList = cause ? errorMessage.endsWith(cause) : false;
  const told = isInList || errorMessage === toldMessage ? errorMessage : "";
  if (told !== toldMessage) setToldMessage(told);
  return told !== "";
}

function ErrorLine({ pressError }: { pressError: string }) {
  const { errorMessage, statusState } = useDictationSnapshotStore(
    (store) => store.dictationSnapshot,
  );
  const engineError = useIsTold(errorMessage) ? "" : describeEngineError(errorMessage);
  const message = engineError || (statusState === "idle" ? pressError : "");
  return (
    // In sight however far the list is scrolled.
    <div className="sticky bottom-0 mt-auto bg-background empty:hidden">
      {/* A retry reports here that it worked, too. */}
      <InlineStatusAlert
        isError={!message.startsWith("Retry completed")}
        message={message}
        // The list hears of the same failure a moment later.
        className="fade-in-0 mb-4 animate-in fill-mode-both delay-300"
      />
    </div>
  );
}

export function DictationHomeView() {
  const [pressError, press] = useMicrophonePress();
  return (
    <div className="mx-auto flex w-full max-w-3xl flex-1 flex-col gap-8 px-6 pt-6">
      <HomeBannerCard />
      <UsageTiles />
      <section aria-label="Dictation" className="flex flex-col items-center gap-4">
        <MicrophoneButton onPress={press} />
        <DictationStatus />
        <ShortcutRow />
      </section>
      <div className="pb-8">
        <RecentRequestsList />
      </div>
      <ErrorLine pressError={pressError} />
    </div>
  );
}
