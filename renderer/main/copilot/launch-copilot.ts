import { NEW_QUESTION } from "../../../src/shared/copilot/panel-vocabulary.ts";
import { formatUserFacingErrorText } from "../../../src/shared/errors/user-facing-error.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { mainViewStore } from "../state/main-view-store.ts";
import { reportDictationErrorToEngine } from "../state/voice-commands.ts";
import { buildCopilotLaunchContext } from "./launch-context.ts";

async function openPanel(): Promise<string> {
  if (mainViewStore.getState().tabLocks.copilot) return "Sign in to access Copilot.";
  try {
    const context = await buildCopilotLaunchContext();
    const sessionId = await bridge().copilotChatOpenPanel(NEW_QUESTION);
    if (sessionId) {
      bridge().copilotChatUpdatePanelContext({
        sessionId,
        ...context,
        initialScreenshots: [],
        contextSelection: { includeScreenshot: false },
      });
    }
    return "";
  } catch (error) {
    return formatUserFacingErrorText(error, "Copilot panel open");
  }
}

/** Opens the copilot panel for a question. Answers why it couldn't, ready to read, or nothing. */
export async function openCopilotChatPanelFromTab(): Promise<string> {
  const failure = await openPanel();
  if (failure) reportDictationErrorToEngine(failure);
  return failure;
}
