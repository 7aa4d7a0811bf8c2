import { useEffect, useState } from "react";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { useSettingsUiStore } from "../settings/settings-ui-store.ts";
import { useDictationSnapshotStore } from "../state/dictation-snapshot-store.ts";
import { updateRuntimeField, useRuntimeStateField } from "../state/runtime-state.ts";
import { requestOverlayImproveWriting } from "../state/voice-commands.ts";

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
  // A rewrite on this computer comes and goes with its model.
  const cleanupModel = useSettingsUiStore((store) => store.offlineCleanupModelStatus.state);
  const [{ available, reason }, setCapability] = useState({ available: true, reason: "" });

  useEffect(() => {
    let isMounted = true;
    bridge()
      .getOverlayTranscriptionImproveEnabled()
      .then(
        (isOn) => isMounted && updateRuntimeField("overlayImproveWritingEnabled", isOn),
        () => {},
      );
    return () => {
      isMounted = false;
    };
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the model decides the answer
  useEffect(() => {
    let isNewest = true;
    bridge()
      .getOverlayTranscriptionImproveCapability()
      .then(
        (capability) => isNewest && setCapability(capability),
        () => {},
      );
    return () => {
      isNewest = false;
    };
  }, [cleanupModel]);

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
