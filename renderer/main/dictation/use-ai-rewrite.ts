import { useEffect, useState } from "react";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { useSettingsUiStore } from "../settings/settings-ui-store.ts";
import { useDictationSnapshotStore } from "../state/dictation-snapshot-store.ts";
import { updateRuntimeField, useRuntimeStateField } from "../state/runtime-state.ts";
import { requestOverlayImproveWriting } from "../state/voice-commands.ts";

async function change(isOn: boolean): Promise<void> {
  // The switch follows at once, and goes back when the engine can't.
  updateRuntimeField("overlayImproveWritingEnabled", isOn);
  const trigger = {
    source: "dictation-home",
    event: "ai-rewrite-toggle",
    hotkey: "",
    triggeredAtMs: Date.now(),
  };
  const isDone = await requestOverlayImproveWriting(isOn, trigger).catch(() => false);
  if (!isDone) updateRuntimeField("overlayImproveWritingEnabled", !isOn);
}

/** The switch that has spoken text rewritten, and why it can't be used. */
export function useAiRewrite() {
  const isEnabled = useRuntimeStateField("overlayImproveWritingEnabled");
  const currentMode = useRuntimeStateField("currentMode");
  const { statusState, micDataState } = useDictationSnapshotStore(
    (store) => store.dictationSnapshot,
  );
  // Both answers depend on the settings, and a rewrite on this computer on its model.
  const config = useRuntimeStateField("config");
  const cleanupModel = useSettingsUiStore((store) => store.offlineCleanupModelStatus.state);
  const [{ available, reason }, setCapability] = useState({ available: true, reason: "" });

  // biome-ignore lint/correctness/useExhaustiveDependencies: they decide the answers
  useEffect(() => {
    let isNewest = true;
    const api = bridge();
    Promise.all([
      api.getOverlayTranscriptionImproveEnabled(),
      api.getOverlayTranscriptionImproveCapability(),
    ]).then(
      ([isOn, capability]) => {
        if (!isNewest) return;
        updateRuntimeField("overlayImproveWritingEnabled", isOn);
        setCapability(capability);
      },
      () => {},
    );
    return () => {
      isNewest = false;
    };
  }, [config, cleanupModel]);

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
