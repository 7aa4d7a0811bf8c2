import type { BrowserWindow } from "electron";
import type {
  PanelContextUpdate,
  PanelInitPayload,
  PanelLlmResult,
  PanelSessionRequest,
  PanelTranscriptionDone,
} from "../../shared/copilot/panel-messages.ts";
import type { EventChannelName, PayloadOf } from "../../shared/ipc/contract.ts";
import { isPageReady, onPageLost, reportPageReady } from "../surfaces/page-presence.ts";
import { getRendererSupervisor } from "../surfaces/surface-recovery.ts";
import { isLiveWindow, sendToSurface, windowState } from "../surfaces/window-state.ts";
import type {
  PanelSessionChannel,
  PanelSessionMessage,
  PanelSessionPayloads,
} from "./panel-session-queue.ts";
import { panelState } from "./panel-state.ts";
import {
  activatePanelWindowWithFocusLease,
  createPanelWindow,
  getPanelWindow,
  hidePanel,
  keepPanelOnTop,
  positionPanelWindow,
} from "./panel-window.ts";

// The page may still be loading, or reload, while answers already stream in. So a session waits for
// "panel-ready", its messages wait for "panel-session-applied", and after a reload the active session
// is handed over again.

/** Lengths, never texts: these are the user's questions and the answers to them. */
function summarizeSession(session: PanelSessionRequest): object {
  const { origin, transport, deferPanelFocus, transcript, transcriptCleaned } = session;
  return {
    origin,
    transport,
    deferPanelFocus,
    transcriptLength: (transcriptCleaned || transcript)?.length ?? 0,
    hasInitialAnswer: Boolean(session.initialAssistantTurn),
  };
}

function logPanelDiagnostic(event: string, details: object = {}): void {
  const window = getPanelWindow();
  console.warn(
    `[copilot-panel-diagnostic] ${event}`,
    JSON.stringify({
      unconfirmedSessionIds: [...panelState.unconfirmed.keys()],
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
export function showPanelWithData(initData: PanelInitPayload): number {
  panelState.sessionSequence += 1;
  const sessionId = panelState.sessionSequence;
  const session = { ...initData, sessionId };
  panelState.assignedSessionId = sessionId;
  panelState.shouldRestoreHidden = false;
  panelState.unconfirmed.set(sessionId, session);
  panelState.snapshot = { ...session };
  logPanelDiagnostic("showPanelWithData", summarizeSession(session));
  ensurePanelWindowWarm("show-panel-with-data");
  if (isPageReady("copilot-panel")) dispatchPanelSession(session);
  return sessionId;
}

function dispatchPanelSession(session: PanelInitPayload): void {
  positionPanelWindow(getPanelWindow());
  logPanelDiagnostic("dispatchPendingPanelSession send", summarizeSession(session));
  sendToSurface("copilot-panel", "panel-new-session", session);
}

export function setPanelReady(window: BrowserWindow | null): void {
  if (!isLiveWindow(window) || window !== getPanelWindow()) {
    const reason = isLiveWindow(window) ? "stale-window" : "destroyed-window";
    logPanelDiagnostic("panel-ready ignored", { reason });
    return;
  }
  reportPageReady("copilot-panel");
  getRendererSupervisor("copilot-panel").markStable();
  logPanelDiagnostic("panel-ready accepted", { warm: panelState.unconfirmed.size === 0 });
  for (const session of panelState.unconfirmed.values()) dispatchPanelSession(session);
}

onPageLost("copilot-panel", () => {
  // A session does not outlive the panel's window.
  if (getPanelWindow()) handOverActiveSessionAgain();
});

/** A fresh page has no tabs: it gets the active session once more, under the same id. */
function handOverActiveSessionAgain(): void {
  const { snapshot } = panelState;
  const wasPresented = snapshot !== null && panelState.appliedSessionIds.has(snapshot.sessionId);
  panelState.forgetAppliedSessions();
  // A session that the user has not seen yet waits already, and is still to be shown.
  if (!wasPresented) return;
  panelState.unconfirmed.set(snapshot.sessionId, { ...snapshot });
  panelState.shouldRestoreHidden = !getPanelWindow()?.isVisible();
}

export function markPanelSessionApplied(window: BrowserWindow | null, sessionId: number): boolean {
  const refusal = findRefusal(window, sessionId);
  if (refusal || !window) {
    logPanelDiagnostic("panel-session-applied ignored", { sessionId, reason: refusal });
    return false;
  }
  panelState.unconfirmed.delete(sessionId);
  panelState.windowSessionId = sessionId;
  panelState.appliedSessionIds.add(sessionId);
  logPanelDiagnostic("panel-session-applied accepted", { sessionId });
  if (sessionId === panelState.assignedSessionId) presentPanel(window);
  flushPanelSession(sessionId);
  return true;
}

function findRefusal(window: BrowserWindow | null, sessionId: number): string {
  if (!panelState.unconfirmed.has(sessionId)) return "stale-session";
  if (window !== windowState.windows["copilot-panel"]) return "stale-window";
  if (!isLiveWindow(window)) return "destroyed-window";
  // It waits for the next page, so this word comes from the one that is being replaced.
  return isPageReady("copilot-panel") ? "" : "stale-page";
}

function presentPanel(window: BrowserWindow): void {
  positionPanelWindow(window);
  keepPanelOnTop(window);
  if (panelState.shouldRestoreHidden) return;
  if (panelState.snapshot?.deferPanelFocus) {
    logPanelDiagnostic("panel-session-applied showInactive");
    window.showInactive();
    return;
  }
  void activatePanelWindowWithFocusLease(window, "session-applied");
}

function flushPanelSession(sessionId: number): void {
  const messages = panelState.queue.take(sessionId);
  if (messages.length === 0) return;
  logPanelDiagnostic("flushing panel session messages", {
    sessionId,
    count: messages.length,
    channels: messages.map(({ channel }) => channel),
  });
  for (const message of messages) deliver(message);
}

function deliver({ channel, payload }: PanelSessionMessage): void {
  sendToSurface("copilot-panel", channel, payload);
}

/** Sends a message of a session, or keeps it until the page has confirmed the session. */
export function sendToPanelSession<Channel extends PanelSessionChannel>(
  channel: Channel,
  message: PanelSessionPayloads[Channel],
): boolean {
  const sessionId = message.sessionId || panelState.assignedSessionId;
  const payload = { ...message, sessionId };
  const skip = (reason: string) => {
    logPanelDiagnostic("sendToPanelSession skipped", { channel, sessionId, reason });
    return false;
  };
  if (sessionId === 0) return skip("missing-session");
  if (channel === "panel-llm-result") rememberAnswer(payload as PanelLlmResult);
  if (!panelState.appliedSessionIds.has(sessionId)) {
    panelState.queue.enqueue(sessionId, { channel, payload });
    const queued = panelState.queue.count(sessionId);
    logPanelDiagnostic("queued panel session message", { channel, sessionId, queued });
    return true;
  }
  if (!getPanelWindow()) return skip("missing-panel-window");
  if (channel !== "panel-llm-delta") {
    logPanelDiagnostic("sendToPanelSession send", { channel, sessionId });
  }
  deliver({ channel, payload });
  return true;
}

const NO_TRANSCRIPT = { transcript: "", transcriptRaw: "", transcriptCleaned: "" };

function rememberAnswer(result: PanelLlmResult): void {
  const { snapshot } = panelState;
  if (!result.success || snapshot?.sessionId !== result.sessionId) return;
  const { outputType, content } = result;
  snapshot.initialAssistantTurn = { outputType, content };
  // The answer to a typed question must not come back below the spoken one that began the session.
  if (result.transport === "request") Object.assign(snapshot, NO_TRANSCRIPT);
}

/**
 * Hands a finished recording to the session that was opened for it, or else to the active one if that
 * waits for any: the session's id, 0 when there is none, false without a window.
 */
export function sendRecordingDoneToActivePanel(recording: PanelTranscriptionDone): number | false {
  const { appliedSessionIds, snapshot, unconfirmed } = panelState;
  const waitingId = snapshot?.recordingAlreadyStarted ? snapshot.sessionId : 0;
  const { sessionId: ownId = 0 } = recording;
  // When the panel's page is lost, only the active session comes back.
  const isOwnThere = appliedSessionIds.has(ownId) || unconfirmed.has(ownId);
  const sessionId = isOwnThere ? ownId : waitingId;
  if (sessionId === 0) return 0;
  if (!getPanelWindow()) return false;
  if (snapshot && sessionId === waitingId) {
    snapshot.recordingAlreadyStarted = false;
    snapshot.contextSelection = recording.contextSelection ?? snapshot.contextSelection;
  }
  logPanelDiagnostic("recording-done routed to active panel session", {
    sessionId,
    ...summarizeSession(recording),
  });
  const message = { ...recording, source: "copilot-panel", sessionId };
  sendToPanelSession("panel-transcription-done", message);
  if (!recording.deferPanelFocus) focusPanelWindow();
  return sessionId;
}

/** The recording of this session is over. Unless its words came, it must not take the next ones. */
export function stopWaitingForRecording(sessionId: number): void {
  const { snapshot } = panelState;
  if (!snapshot?.recordingAlreadyStarted || snapshot.sessionId !== sessionId) return;
  snapshot.recordingAlreadyStarted = false;
  sendToPanelSession("panel-transcription-done", { sessionId, source: "copilot-panel" });
}

export function updatePanelSessionContext(context: PanelContextUpdate): boolean {
  const { snapshot, unconfirmed } = panelState;
  // The user is in another conversation by now.
  if (snapshot?.sessionId !== context.sessionId) return false;
  // Pictures may have been switched off since it was captured.
  const { contextSelection } = snapshot;
  const update = contextSelection.includeScreenshot
    ? context
    : { ...context, initialScreenshots: [], contextSelection };
  Object.assign(snapshot, update);
  const waiting = unconfirmed.get(update.sessionId);
  if (waiting) Object.assign(waiting, update);
  // A page that is still to come gets it with the session.
  if (isPageReady("copilot-panel")) sendToSurface("copilot-panel", "panel-context-update", update);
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

export function hidePanelWindow(): void {
  const window = getPanelWindow();
  if (!window) return;
  hidePanel(window);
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
