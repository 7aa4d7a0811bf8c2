import type { PanelTranscriptionDone } from "../../../src/shared/copilot/panel-messages.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { trimmed } from "../../../src/shared/trimmed.ts";

/** Gives the panel the words of a recording that it waits for, or why there are none. */
export function notifyCopilotPanelRecordingDone(recording: PanelTranscriptionDone): void {
  bridge().copilotChatRecordingDone({
    ...recording,
    startedAt: trimmed(recording.startedAt) || new Date().toISOString(),
    origin: "hotkey",
    source: "copilot-panel",
  });
}
