import type { PanelInitPayload } from "../../shared/copilot/panel-messages.ts";
import { createPanelSessionMessageQueue } from "./panel-session-queue.ts";

/** Which conversations the copilot panel has, and what its page has confirmed of them. */
export const panelState = {
  /** The last id handed out; never used twice. */
  sessionSequence: 0,
  /** The active session. */
  assignedSessionId: 0,
  /** The session that the page confirmed last; 0 for none since it loaded. */
  windowSessionId: 0,
  appliedSessionIds: new Set<number>(),
  /** Handed out, and not confirmed yet: the page gets each of them, in this order. */
  unconfirmed: new Map<number, PanelInitPayload>(),
  /** The active session as a fresh page would need it. */
  snapshot: null as PanelInitPayload | null,
  shouldRestoreHidden: false,
  queue: createPanelSessionMessageQueue(),

  forgetAppliedSessions() {
    panelState.windowSessionId = 0;
    panelState.appliedSessionIds.clear();
  },
  /** A session that still waits goes to the page of the next window. */
  forgetWindow() {
    panelState.forgetAppliedSessions();
    panelState.shouldRestoreHidden = false;
    panelState.snapshot = null;
    panelState.queue.clear();
  },
};
