import type { BrowserWindow } from "electron";
import type { PanelContextUpdate, PanelInitPayload } from "../../shared/copilot/panel-messages.ts";
import { normalizePanelSessionId } from "../../shared/copilot/panel-vocabulary.ts";
import type { EventChannelName, PayloadOf } from "../../shared/ipc/contract.ts";
import { fieldsOf } from "../../shared/value-kinds.ts";
import { isPageReady, onPageLost, reportPageReady } from "../surfaces/page-presence.ts";
import { getRendererSupervisor } from "../surfaces/surface-recovery.ts";
import { isLiveWindow, sendToSurface, windowState } from "../surfaces/window-state.ts";
import { mergePanelSessionSnapshot, type PanelSessionChannel } from "./panel-session-queue.ts";
import { panelState } from "./panel-state.ts";
import {
  activatePanelWindowWithFocusLease,
  createPanelWindow,
  getPanelWindow,
  positionPanelWindow,
  restorePanelFocusLease,
} from "./panel-window.ts";

// The page may still be loading, or reload, while answers already stream in. So a session waits for
// "panel-ready", its messages wait for "panel-session-applied", and after a reload the active session
// is handed over again.

type Fields = Record<string, unknown>;

const lengthOf = (value: unknown): number => (typeof value === "string" ? value.length : 0);

/** Lengths, never texts: these are the user's questions and the answers to them. */
function summarize(payload: unknown): object {
  const fields = fieldsOf(payload);
  const { origin, transport, outputType, streamState, deferPanelFocus } = fields;
  return {
    origin,
    transport,
    outputType,
    streamState,
    deferPanelFocus,
    contentLength: lengthOf(fields.content),
    transcriptLength: lengthOf(fields.transcriptCleaned) || lengthOf(fields.transcript),
    hasInitialAnswer: Boolean(fields.initialAssistantTurn),
  };
}

function logPanelDiagnostic(event: string, details: object = {}): void {
  const window = getPanelWindow();
  console.warn(
    `[copilot-panel-diagnostic] ${event}`,
    JSON.stringify({
      pendingSessionId: normalizePanelSessionId(panelState.pendingData?.sessionId),
      assignedSessionId: panelState.assignedSessionId,
      appliedSessionId: panelState.windowSessionId,
      ...details,
      window: window
        ? {
            exists: true,
            visible: window.isVisible(),
            minimized: window.isMinimized(),
            focused: window.isFocused(),
            bounds: window.getBounds(),
          }
        : { exists: false },
    }),
  );
}

export function ensurePanelWindowWarm(reason: string): BrowserWindow {
  const existing = getPanelWindow();
  logPanelDiagnostic(existing ? "panel warm existing" : "panel warm start", { reason });
  return existing ?? createPanelWindow();
}

/** Opens a new panel session and answers its id. */
export function showPanelWithData(initData: unknown): number {
  panelState.sessionSequence += 1;
  const sessionId = panelState.sessionSequence;
  const data = { ...fieldsOf(initData), sessionId };
  panelState.assignedSessionId = sessionId;
  panelState.shouldDeferFocus = fieldsOf(initData).deferPanelFocus === true;
  panelState.shouldRestoreHidden = false;
  panelState.pendingData = data;
  panelState.snapshot = { ...data };
  logPanelDiagnostic("showPanelWithData", summarize(data));
  ensurePanelWindowWarm("show-panel-with-data");
  if (isPageReady("copilot-panel")) dispatchPendingPanelSession();
  return sessionId;
}

function consumePendingChatData(): Fields | null {
  const data = panelState.pendingData;
  panelState.pendingData = null;
  return data;
}

function dispatchPendingPanelSession(): void {
  const window = getPanelWindow();
  const data = window && consumePendingChatData();
  if (!data) {
    const reason = window ? "missing-pending-data" : "missing-panel-window";
    logPanelDiagnostic("dispatchPendingPanelSession skipped", { reason });
    return;
  }
  positionPanelWindow(window);
  logPanelDiagnostic("dispatchPendingPanelSession send", summarize(data));
  sendToSurface("copilot-panel", "panel-new-session", data as PanelInitPayload);
}

export function setPanelReady(window: BrowserWindow | null): void {
  if (!isLiveWindow(window) || window !== getPanelWindow()) {
    const reason = isLiveWindow(window) ? "stale-window" : "destroyed-window";
    logPanelDiagnostic("panel-ready ignored", { reason });
    return;
  }
  reportPageReady("copilot-panel");
  getRendererSupervisor("copilot-panel").markStable();
  logPanelDiagnostic("panel-ready accepted", { warm: panelState.pendingData === null });
  dispatchPendingPanelSession();
}

onPageLost("copilot-panel", () => {
  // A session does not outlive the panel's window.
  if (getPanelWindow()) handOverActiveSessionAgain();
});

/** A fresh page has no tabs: it gets the active session once more, under the same id. */
function handOverActiveSessionAgain(): void {
  const { snapshot } = panelState;
  const sessionId = normalizePanelSessionId(snapshot?.sessionId);
  const wasPresented = panelState.appliedSessionIds.has(sessionId);
  panelState.forgetAppliedSessions();
  if (panelState.pendingData || !snapshot) return;
  panelState.pendingData = { ...snapshot };
  panelState.assignedSessionId = sessionId || panelState.assignedSessionId;
  // A session that the user has not seen yet is still to be shown.
  if (wasPresented) panelState.shouldRestoreHidden = !getPanelWindow()?.isVisible();
}

export function markPanelSessionApplied(window: BrowserWindow | null, sessionId: unknown): boolean {
  const id = normalizePanelSessionId(sessionId);
  const refusal = findRefusal(window, id);
  if (refusal || !window) {
    logPanelDiagnostic("panel-session-applied ignored", { sessionId: id, reason: refusal });
    return false;
  }
  panelState.windowSessionId = id;
  panelState.appliedSessionIds.add(id);
  logPanelDiagnostic("panel-session-applied accepted", { sessionId: id });
  positionPanelWindow(window);
  window.setAlwaysOnTop(true);
  presentPanel(window);
  flushPanelSession(id);
  return true;
}

function findRefusal(window: BrowserWindow | null, sessionId: number): string {
  if (sessionId === 0) return "invalid-session";
  if (sessionId !== panelState.assignedSessionId) return "stale-session";
  // It waits for the next page, so this word comes from the one that is being replaced.
  if (sessionId === panelState.pendingData?.sessionId) return "stale-session";
  if (window !== windowState.windows["copilot-panel"]) return "stale-window";
  return isLiveWindow(window) ? "" : "destroyed-window";
}

function presentPanel(window: BrowserWindow): void {
  if (panelState.shouldRestoreHidden) return;
  if (panelState.shouldDeferFocus) {
    logPanelDiagnostic("panel-session-applied showInactive");
    window.showInactive();
    return;
  }
  void activatePanelWindowWithFocusLease(window, "session-applied");
}

function flushPanelSession(sessionId: number): void {
  if (!getPanelWindow()) return;
  const messages = panelState.queue.take(sessionId);
  if (messages.length === 0) return;
  logPanelDiagnostic("flushing panel session messages", {
    sessionId,
    count: messages.length,
    channels: messages.map(({ channel }) => channel),
  });
  for (const { channel, payload } of messages) sendToSurface("copilot-panel", channel, payload);
}

/** Sends a message of a session, or keeps it until the page has confirmed the session. */
export function sendToPanelSession(channel: PanelSessionChannel, payload: unknown): boolean {
  const message = { ...fieldsOf(payload) };
  const sessionId = normalizePanelSessionId(message.sessionId) || panelState.assignedSessionId;
  const skip = (reason: string) => {
    logPanelDiagnostic("sendToPanelSession skipped", { channel, sessionId, reason });
    return false;
  };
  if (sessionId === 0) return skip("missing-session");
  message.sessionId = sessionId;
  if (channel === "panel-llm-result" && message.success !== false) rememberAnswer(message);
  if (!panelState.appliedSessionIds.has(sessionId)) {
    panelState.queue.enqueue(sessionId, channel, message);
    const queued = panelState.queue.count(sessionId);
    logPanelDiagnostic("queued panel session message", { channel, sessionId, queued });
    return true;
  }
  if (!getPanelWindow()) return skip("missing-panel-window");
  if (channel !== "panel-llm-delta") {
    logPanelDiagnostic("sendToPanelSession send", { channel, sessionId, ...summarize(message) });
  }
  sendToSurface("copilot-panel", channel, message);
  return true;
}

const NO_TRANSCRIPT = { transcript: "", transcriptRaw: "", transcriptCleaned: "" };

function rememberAnswer(result: Fields): void {
  const { snapshot } = panelState;
  if (!snapshot || normalizePanelSessionId(snapshot.sessionId) !== result.sessionId) return;
  snapshot.initialAssistantTurn = {
    outputType: result.outputType === "paste" ? "paste" : "display",
    content: typeof result.content === "string" ? result.content : "",
  };
  // The answer to a typed question must not come back below the spoken one that began the session.
  if (result.transport === "request") Object.assign(snapshot, NO_TRANSCRIPT);
}

/**
 * Hands a finished recording to the session that started it: its id, 0 when there is none, false
 * without a window.
 */
export function sendRecordingDoneToActivePanel(payload: unknown): number | false {
  const { snapshot } = panelState;
  if (snapshot?.recordingAlreadyStarted !== true) return 0;
  if (!getPanelWindow()) return false;
  const sessionId = normalizePanelSessionId(snapshot.sessionId) || panelState.assignedSessionId;
  snapshot.recordingAlreadyStarted = false;
  logPanelDiagnostic("recording-done routed to active panel session", {
    sessionId,
    ...summarize(payload),
  });
  const message = { ...fieldsOf(payload), source: "copilot-panel", sessionId };
  sendToPanelSession("panel-transcription-done", message);
  focusPanelWindow();
  return sessionId;
}

/** The recording of this session is over. Unless its words came, it must not take the next ones. */
export function stopWaitingForRecording(sessionId: number): void {
  const { snapshot } = panelState;
  if (!snapshot?.recordingAlreadyStarted || snapshot.sessionId !== sessionId) return;
  snapshot.recordingAlreadyStarted = false;
  sendToPanelSession("panel-transcription-done", { sessionId, source: "copilot-panel" });
}

export function updatePanelSessionContext(payload: unknown): boolean {
  const update = { ...fieldsOf(payload) };
  const sessionId = normalizePanelSessionId(update.sessionId);
  if (sessionId === 0) return false;
  if (sessionId !== panelState.assignedSessionId) return true;
  update.sessionId = sessionId;
  panelState.snapshot = mergePanelSessionSnapshot(panelState.snapshot, update);
  if (normalizePanelSessionId(panelState.pendingData?.sessionId) === sessionId) {
    panelState.pendingData = { ...panelState.pendingData, ...update };
    return true;
  }
  if (!getPanelWindow()) return false;
  sendToSurface("copilot-panel", "panel-context-update", update as PanelContextUpdate);
  return true;
}

export function focusPanelWindow(): boolean {
  const window = getPanelWindow();
  if (!window) {
    logPanelDiagnostic("focusPanelWindow skipped", { reason: "missing-panel-window" });
    return false;
  }
  logPanelDiagnostic("focusPanelWindow start");
  panelState.shouldRestoreHidden = false;
  void activatePanelWindowWithFocusLease(window, "focus-request");
  logPanelDiagnostic("focusPanelWindow requested");
  return true;
}

/** The page stays loaded, so that the next answer is there at once. */
export function hidePanelWindow(): void {
  const window = getPanelWindow();
  if (!window) return;
  window.hide();
  restorePanelFocusLease("panel-hidden");
  logPanelDiagnostic("panel hidden warm");
}

export const closePanelWindow = hidePanelWindow;

/** For messages that belong to no session. */
export function sendToPanelWindow<Channel extends EventChannelName>(
  channel: Channel,
  payload: PayloadOf<Channel>,
): boolean {
  if (!getPanelWindow()) return false;
  sendToSurface("copilot-panel", channel, payload);
  return true;
}
