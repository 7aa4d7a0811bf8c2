import type { TriggerContext, VoiceSessionTask } from "../../../src/shared/engine/voice-types.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { VoiceRecording } from "../state/voice-recording.ts";
import { type CopilotContextSnapshot, resolveCopilotContext } from "./context-snapshot.ts";
import { notifyCopilotPanelRecordingDone } from "./panel-hand-off.ts";
import { buildPanelInitialScreenshots } from "./panel-screenshots.ts";

export function shouldOpenCopilotChatPanelOnHotkeyStart(
  task: VoiceSessionTask,
  trigger: TriggerContext | null,
): boolean {
  return task === "copilotChat" && trigger?.event === "toggle-copilot";
}

/** Nothing is sent yet: a slow computer may take its time for the picture. */
const WHILE_SPEAKING_MS = 10_000;

async function openPanelWithContext(
  recording: VoiceRecording,
  snapshot: CopilotContextSnapshot,
): Promise<void> {
  const { overlayCopilotOptions, signal } = recording;
  const contextSelection = { includeScreenshot: overlayCopilotOptions.includeScreenshot };
  const session = bridge().copilotChatOpenPanel({
    origin: "hotkey",
    recordingAlreadyStarted: true,
    deferPanelFocus: true,
    contextSelection,
  });
  recording.chatSession = session.catch(() => undefined);
  const sessionId = await session;
  if (!sessionId) return;
  // However the recording ends: a chat that went on waiting would take the next one's words.
  const endWaiting = () => notifyCopilotPanelRecordingDone({ sessionId });
  if (signal.aborted) endWaiting();
  else signal.addEventListener("abort", endWaiting, { once: true });
  const context = await resolveCopilotContext(snapshot, contextSelection, WHILE_SPEAKING_MS);
  bridge().copilotChatUpdatePanelContext({
    sessionId,
    windowInfo: context.windowInfo,
    selectedText: context.selectedTextCapture,
    initialScreenshots: buildPanelInitialScreenshots(context),
    contextSelection,
  });
}

/** The panel stands before anything was said; its context follows when it has been captured. */
export function openCopilotChatPanelForHotkeyStart(
  recording: VoiceRecording,
  snapshot: CopilotContextSnapshot,
): void {
  openPanelWithContext(recording, snapshot).catch(() => {});
}
