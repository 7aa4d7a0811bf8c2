import type { OverlayAppBadge } from "../../../src/shared/overlay/overlay-session.ts";
import {
  type CopilotContextSnapshot,
  createCopilotContextSnapshot,
} from "../copilot/context-snapshot.ts";
import { buildCopilotAppBadge } from "../pill/app-badge.ts";
import { setCopilotOverlayOptions } from "../pill/overlay-publication.ts";
import { isCurrent } from "../state/runtime-state.ts";
import type { VoiceRecording } from "../state/voice-recording.ts";

/** Looks at what a question is about, and names the application in the pill. */
export function captureCopilotContext(recording: VoiceRecording): CopilotContextSnapshot {
  const snapshot = createCopilotContextSnapshot();
  recording.copilotContext = snapshot;
  const showBadge = (appBadge: OverlayAppBadge) => {
    // The user may have changed their mind, or asked again about something else.
    const isWanted = isCurrent(recording) && recording.copilotContext === snapshot;
    if (isWanted) setCopilotOverlayOptions({ appBadge });
  };
  void snapshot.windowInfo.then(async (window) => {
    if (!window) return;
    showBadge(buildCopilotAppBadge(window, null));
    const source = await snapshot.source;
    if (source) showBadge(buildCopilotAppBadge(window, source));
  });
  return snapshot;
}
