/*
 * Turns the engine's stream of state patches into analytics events for recordings and meetings.
 * Patches repeat what is already known, so the observer remembers sessions by id and the start of
 * the current meeting, and reports only the changes from unknown to running to ended. When a
 * session ends, its merged view supplies mode, trigger, engine and length, and its terminal result
 * decides which event is sent. A patch with reset forgets all of this before its other fields are
 * read.
 */
import type { EngineStatePatch } from "../../shared/engine/engine-state.ts";
import type {
  VoiceSessionLifecycleSnapshot,
  VoiceSessionTerminalResult,
  VoiceSessionView,
} from "../../shared/engine/session-model.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { getUserFacingError } from "../../shared/errors/user-facing-error.ts";
import type { AnalyticsClient } from "./analytics-client.ts";

const MAX_KNOWN_SESSIONS = 50;

/**
 * The values on the right have to be among those the trigger property accepts in the event list,
 * or the property is dropped there.
 */
const TRIGGERS: Readonly<Record<string, string>> = {
  "native-global-hotkey": "hotkey",
  "global-hotkey": "hotkey",
  hotkey: "hotkey",
  "mini-bar-mode-switcher": "pill",
  "copilot-panel": "panel",
  tray: "tray",
  renderer: "app",
  "main-window": "app",
};

type Session = Pick<VoiceSessionView, "intent" | "presentation">;
type Terminal = Pick<VoiceSessionTerminalResult, "status" | "errorMessage">;

/**
 * Any intent but "ask" counts as dictation; "rewrite" is told apart by the separate clean_up
 * property.
 */
function modeForSession({ intent, presentation }: Session): string {
  if (intent !== "ask") return "dictate";
  return presentation === "panel-only" ? "copilot_chat" : "copilot";
}

function triggerFor(trigger: { source?: string } | null | undefined): string {
  const source = trigger?.source ?? "";
  if (source.startsWith("overlay")) return "pill";
  // The own-property check keeps a source such as "constructor" from matching something inherited.
  return (Object.hasOwn(TRIGGERS, source) && TRIGGERS[source]) || "other";
}

function engineFor(transport: string | null | undefined): string {
  if (!transport) return "unknown";
  return transport === "local" || transport === "local-realtime" ? "local" : "cloud";
}

type Outcome =
  | { kind: "finished"; warning: boolean }
  | { kind: "too-short" | "nothing-heard" | "canceled" }
  | { kind: "failed"; reason: string };

/**
 * The order decides: success and warning win over any message, and the two known messages win over
 * the status. A cancelled session with some other message falls through and is reported as failed.
 */
function classifyTerminal({ status, errorMessage }: Terminal): Outcome {
  const message = (errorMessage ?? "").trim().toLowerCase();
  if (status === "success" || status === "warning") {
    return { kind: "finished", warning: status === "warning" };
  }
  if (message === "recording was too short.") return { kind: "too-short" };
  if (message === "no voice detected.") return { kind: "nothing-heard" };
  if (status === "cancelled" && (message === "" || message === "recording canceled.")) {
    return { kind: "canceled" };
  }
  // Uses || so that an empty message also gets the fallback text.
  const { code } = getUserFacingError(errorMessage || "recording failed", {
    operation: "recording",
  });
  return { kind: "failed", reason: code.toLowerCase() };
}

/**
 * Gives 0 when the start is missing, zero or not finite, or when the end lies before it. From 1000
 * to 13600 ms is 12.6 s, reported as 13.
 */
function secondsBetween(startMs: number | null | undefined, endMs: number): number {
  return typeof startMs === "number" && Number.isFinite(startMs) && startMs > 0
    ? Math.max(0, Math.round((endMs - startMs) / 1000))
    : 0;
}

/** Tells analytics that something was recorded, for how long and how it ended; never what. */
export function createEngineAnalyticsObserver({
  analytics,
  now = Date.now,
}: {
  analytics: Pick<AnalyticsClient, "capture" | "markActiveDay">;
  now?: () => number;
}) {
  /** By id, since one may begin while the text of another is still on its way. Null once it ended. */
  const sessions = new Map<string, VoiceSessionView | null>();
  // Null also means that no meeting is running.
  let meetingStartedAtMs: number | null = null;

  function noteActive(active: VoiceSessionView): void {
    const { sessionId } = active;
    const known = sessions.get(sessionId);
    // Undefined means new, null means ended. An ended session stays null, so a late snapshot
    // cannot start it again; otherwise the new view is laid over the old one, and fields it lacks
    // are kept.
    if (known !== null) sessions.set(sessionId, { ...known, ...active });
    if (known !== undefined) return;
    // A Map keeps insertion order and updating a key does not move it, so the first key is the
    // oldest. Adding the 51st session removes that one, even if it has not ended.
    const [oldest] = sessions.keys();
    if (sessions.size > MAX_KNOWN_SESSIONS && oldest) sessions.delete(oldest);
    analytics.capture("recording_started", {
      mode: modeForSession(active),
      clean_up: active.intent === "rewrite",
      trigger: triggerFor(active.trigger),
      latched: active.latched === true,
      screenshot: active.screenshotIncluded === true,
      selected_text: active.selectedTextIncluded === true,
    });
    analytics.markActiveDay();
  }

  function reportEnd(session: VoiceSessionView, terminal: VoiceSessionTerminalResult): void {
    const start = { mode: modeForSession(session), trigger: triggerFor(session.trigger) };
    const engine = engineFor(session.transport);
    // Prefers the moment the recording stopped, so the wait for the result is not counted; the
    // current time is used only when that moment is unknown.
    const endedAtMs = Number.isFinite(session.stoppedAtMs) ? Number(session.stoppedAtMs) : now();
    const seconds = secondsBetween(session.startedAtMs, endedAtMs);
    const outcome = classifyTerminal(terminal);
    switch (outcome.kind) {
      case "finished":
        analytics.capture("recording_finished", {
          ...start,
          clean_up: session.intent === "rewrite",
          engine,
          transport: session.transport || "unknown",
          seconds,
          warning: outcome.warning,
        });
        break;
      case "canceled":
        analytics.capture("recording_canceled", { ...start, seconds });
        break;
      case "too-short":
        analytics.capture("recording_too_short", start);
        break;
      case "nothing-heard":
        analytics.capture("nothing_heard", { ...start, seconds });
        break;
      case "failed":
        analytics.capture("recording_failed", {
          ...start,
          engine,
          reason: outcome.reason,
          seconds,
        });
    }
  }

  function noteTerminal(terminal: VoiceSessionTerminalResult): void {
    const session = sessions.get(terminal.sessionId);
    // Skips sessions that were never seen as well as those that have already ended.
    if (!session) return;
    // Marked as ended before reporting, so a repeated terminal result in a later patch is not
    // counted twice.
    sessions.set(terminal.sessionId, null);
    reportEnd(session, terminal);
  }

  function noteVoiceSession(voice: VoiceSessionLifecycleSnapshot | undefined): void {
    // The active session goes first, so a snapshot that brings both the start and the end of one
    // session reports them in that order.
    if (voice?.active?.sessionId) noteActive(voice.active);
    if (voice?.terminal) noteTerminal(voice.terminal);
  }

  function noteMeeting(meeting: { isMeetingActive?: boolean } | undefined): void {
    // A patch without the field says nothing about the meeting, which is not the same as false;
    // reading it as false would end a running meeting.
    if (typeof meeting !== "object" || meeting === null || !("isMeetingActive" in meeting)) return;
    const isActive = meeting.isMeetingActive === true;
    if (isActive && meetingStartedAtMs === null) {
      meetingStartedAtMs = now();
      analytics.capture("meeting_started");
    } else if (!isActive && meetingStartedAtMs !== null) {
      const seconds = Math.max(0, Math.round((now() - meetingStartedAtMs) / 1000));
      meetingStartedAtMs = null;
      analytics.capture("meeting_finished", { seconds });
    }
  }

  function onEngineStatePatch(patch: EngineStatePatch): void {
    if (typeof patch !== "object" || patch === null) return;
    try {
      // Comes first because the same patch may carry the state that follows the reset. Sessions
      // and meetings forgotten here get no closing event.
      if (patch.reset === true) {
        sessions.clear();
        meetingStartedAtMs = null;
      }
      if ("voiceSession" in patch) noteVoiceSession(patch.voiceSession);
      if ("meeting" in patch) noteMeeting(patch.meeting);
    } catch (error) {
      // A failure in here is logged and goes no further, so the code that delivers patches does
      // not see it.
      console.warn("[analytics] engine observer failed:", errorMessage(error));
    }
  }

  return { onEngineStatePatch };
}
