import { create } from "zustand";
import { NEW_QUESTION } from "../../../src/shared/copilot/panel-vocabulary.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { focusQuestionInput } from "../conversation/question-inputs.ts";
import {
  createSessionTab,
  patchTab,
  switchTab,
  useCopilotPanelStore,
} from "../tabs/copilot-panel-store.ts";
import { findReusableBlankTab } from "../tabs/open-tabs.ts";

export const useNewQuestion = create<{ isStarting: boolean }>(() => ({ isStarting: false }));

/** Opens an empty question, or goes to the one that is open already. */
export async function startNewQuestion(): Promise<void> {
  if (useNewQuestion.getState().isStarting) return;
  const blankTabId = findReusableBlankTab(useCopilotPanelStore.getState());
  if (blankTabId) {
    switchTab(blankTabId);
    focusQuestionInput();
    return;
  }
  useNewQuestion.setState({ isStarting: true });
  try {
    // Its tab comes with the new session.
    if (await bridge().copilotChatOpenPanel(NEW_QUESTION)) return;
    // Whoever is signed out gets none, and is told why when they send the question.
    patchTab(createSessionTab(0), { phase: "review" });
    focusQuestionInput();
  } catch (error) {
    console.error("[copilot-panel] Failed to start a new question:", error);
  } finally {
    useNewQuestion.setState({ isStarting: false });
  }
}
