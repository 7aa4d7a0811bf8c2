import { useEffect, useState } from "react";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { useDictationSnapshotStore } from "../state/dictation-snapshot-store.ts";
import { updateRuntimeField, useRuntimeStateField } from "../state/runtime-state.ts";
import { requestOverlayImproveWriting } from "../state/voice-commands.ts";

/** Raised on this page when the local cleanup model comes or goes. */
export const CLEANUP_MODEL_EVENT = "offline-cleanup-model-status-changed";

function change(isOn: boolean): void {
  // The switch follows at once; what the engine then publishes has the last word.
  updateRuntimeField("overlayImproveWritingEnabled", isOn);
  const trigger = {
    source: "dictation-home",
    event: "ai-rewrite-toggle",
    hotkey: "",
    triggeredAtMs: Date.now(),
  };
  requestOverlayImproveWriting(isOn, trigger).catch(() => {});
}

/** The switch that has spoken text rewritten, and why it can't be used. */
export function useAiRewrite() {
  const isEnabled = useRuntimeStateField("overlayImproveWritingEnabled");
  const currentMode = useRuntimeStateField("currentMode");
  const { statusState, micDataState } = useDictationSnapshotStore(
    (store) => store.dictationSnapshot,
  );
  const [{ available, reason }, setCapability] = useState({ available: true, reason: "" });

  useEffect(() => {
    const mounted = new AbortController();
    const { signal } = mounted;
    const keep =
      <Answer>(store: (answer: Answer) => void) =>
      (answer: Answer) => {
        if (!signal.aborted) store(answer);
      };
    const readCapability = () =>
      bridge()
        .getOverlayTranscriptionImproveCapability()
        .then(keep(setCapability), () => {});
    bridge()
      .getOverlayTranscriptionImproveEnabled()
      .then(
        keep((isOn) => updateRuntimeField("overlayImproveWritingEnabled", isOn)),
        () => {},
      );
    readCapability();
    addEventListener(CLEANUP_MODEL_EVENT, readCapability, { signal });
    return () => mounted.abort();
  }, []);

  const isRecordingForCopilot =
    micDataState.startsWith("recording-") &&
    currentMode !== "transcription" &&
    currentMode !== "dictation";
  return {
    isOn: isEnabled && available,
    isDisabled: !available || statusState === "processing" || isRecordingForCopilot,
    /** Empty while it can be used. */
    reason: available ? "" : reason,
    change,
  };
}
