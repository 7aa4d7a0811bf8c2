import { useEffect } from "react";
import type { PanelLlmDelta, PanelLlmResult } from "../../../src/shared/copilot/panel-messages.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import {
  findSessionTabId,
  patchSession,
  patchTab,
  useCopilotPanelStore,
} from "../tabs/copilot-panel-store.ts";
import type { AnswerTurn, TabFields } from "../tabs/copilot-panel-tab.ts";
import {
  appendAnswerDelta,
  applyFinalAnswer,
  latestAnswerLength,
  takeBackQuestion,
} from "./conversation-turns.ts";
import { focusInputWhenIdle } from "./question-inputs.ts";

const { getState } = useCopilotPanelStore;

/** Lengths, never texts. */
function logPanelDiagnostic(event: string, details: object): void {
  console.info(`[copilot-panel-diagnostic] ${event}`, JSON.stringify(details));
}

/** Without a session it is meant for the open tab. Empty when no tab carries the session. */
function findTabId(sessionId: number): string {
  const { activeTabId, sessionId: openSessionId } = getState();
  const isOpen = sessionId === 0 || sessionId === openSessionId;
  return isOpen ? activeTabId : findSessionTabId(sessionId);
}

function patchAnswered(sessionId: number, changes: Partial<TabFields>): void {
  // Marks another tab than the open one as unread.
  if (!patchSession(sessionId, changes)) patchTab(getState().activeTabId, changes);
}

function receiveDelta(delta: PanelLlmDelta): void {
  const { sessionId, text, transport } = delta;
  const tab = getState().tabsById[findTabId(sessionId)];
  if (!tab || (text === "" && tab.tabId !== getState().activeTabId)) return;
  patchAnswered(sessionId, {
    conversationHistory: appendAnswerDelta(tab.conversationHistory, text),
    isSubmitting: true,
    phase: "result",
    transport,
    streamState: "streaming",
  });
}

function receiveResult(result: PanelLlmResult): void {
  const { sessionId, outputType, content, transport } = result;
  const tabId = findTabId(sessionId);
  const tab = getState().tabsById[tabId];
  const { activeTabId, sessionId: activeSessionId } = getState();
  const resultContentLength = content.length;
  if (!tab) {
    const reason = "missing-session-tab";
    const details = { reason, sessionId, activeSessionId, resultContentLength };
    logPanelDiagnostic("panel-llm-result dropped", details);
    return;
  }
  const answer: AnswerTurn = {
    role: "assistant",
    outputType,
    content,
    errorMessage: result.success ? null : result.errorMessage || "Unknown error",
  };
  const conversationHistory = applyFinalAnswer(tab.conversationHistory, answer);
  patchAnswered(sessionId, {
    conversationHistory,
    isSubmitting: false,
    phase: "result",
    transport,
    streamState: "idle",
    ...(result.success ? {} : takeBackQuestion(tab)),
  });
  logPanelDiagnostic("panel-llm-result applied", {
    sessionId,
    activeSessionId,
    tabId,
    outputType,
    success: result.success,
    beforeContentLength: latestAnswerLength(tab.conversationHistory),
    resultContentLength,
    afterContentLength: latestAnswerLength(conversationHistory),
  });
  if (tabId === activeTabId) focusInputWhenIdle();
}

/** Takes the answers of every tab until it is stopped. */
export function receiveAnswers(): () => void {
  const stops = [bridge().onPanelLlmDelta(receiveDelta), bridge().onPanelLlmResult(receiveResult)];
  return () => {
    for (const stop of stops) stop();
  };
}

export const useCopilotConversation = (): void => useEffect(receiveAnswers, []);
