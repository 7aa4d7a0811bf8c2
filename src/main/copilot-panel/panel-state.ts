import { createPanelSessionMessageQueue } from "./panel-session-queue.ts";

type Fields = Record<string, unknown>;

/** Which conversation the copilot panel shows, and what its page has confirmed of it. */
export const panelState = {
  /** The last id handed out; never used twice. */
  sessionSequence: 0,
  /** The active session. */
  assignedSessionId: 0,
  /** The session that the page confirmed last; 0 for none since it loaded. */
  windowSessionId: 0,
  appliedSessionIds: new Set<number>(),
  /** A session that still has to be sent to the page. */
  pendingData: null as Fields | null,
  /** The active session as a fresh page would need it. */
  snapshot: null as Fields | null,
  shouldDeferFocus: false,
  shouldRestoreHidden: false,
  queue: createPanelSessionMessageQueue(),

  forgetAppliedSessions() {
    panelState.windowSessionId = 0;
    panelState.appliedSessionIds.clear();
  },
  /** A session that still waits goes to the page of the next window. */
  forgetWindow() {
    panelState.forgetAppliedSessions();
    panelState.shouldDeferFocus = false;
    panelState.shouldRestoreHidden = false;
    panelState.snapshot = null;
    panelState.queue.clear();
  },
};
