import { callEngineCommand } from "../../../src/shared/engine/engine-client.ts";
import type { TriggerInput, VoiceSessionTask } from "../../../src/shared/engine/voice-types.ts";

/** Null ends a recording whatever it is for. */
export function requestToggleRecording(
  mode: VoiceSessionTask | null,
  trigger: TriggerInput | null = null,
): Promise<null> {
  return callEngineCommand("toggleRecording", mode, trigger);
}

export function requestOverlayImproveWriting(
  enabled: boolean,
  trigger: TriggerInput | null = null,
): Promise<boolean> {
  return callEngineCommand("setOverlayImproveWritingEnabled", enabled, trigger);
}
