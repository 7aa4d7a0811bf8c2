import type { TriggerContext, VoiceSessionTask } from "../../../src/shared/engine/voice-types.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { type CopilotContextSnapshot, resolveCopilotContext } from "./context-snapshot.ts";
import { buildPanelInitialScreenshots } from "./panel-screenshots.ts";

export function shouldOpenCopilotChatPanelOnHotkeyStart(
  task: VoiceSessionTask,
  trigger: TriggerContext | null,
): boolean {
  return task === "copilotChat" && trigger?.event === "toggle-copilot";
}

async function openPanelWithContext(
  snapshot: CopilotContextSnapshot,
  includeScreenshot: boolean,
): Promise<void> {
  const contextSelection = { includeScreenshot };
  const sessionId = await bridge().copilotChatOpenPanel({
    origin: "hotkey",
    recordingAlreadyStarted: true,
    deferPanelFocus: true,
    contextSelection,
  });
  if (!sessionId) return;
  const context = await resolveCopilotContext(snapshot, contextSelection);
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
  snapshot: CopilotContextSnapshot,
  includeScreenshot: boolean,
): void {
  openPanelWithContext(snapshot, includeScreenshot).catch(() => {});
}
