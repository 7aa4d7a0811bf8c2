import { callEngineCommand } from "../../../src/shared/engine/engine-client.ts";
import type { TriggerInput, VoiceSessionTask } from "../../../src/shared/engine/voice-types.ts";

export function requestToggleRecording(
  mode: VoiceSessionTask,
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
