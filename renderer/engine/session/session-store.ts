/*
 * Wraps one session controller for the engine and turns its snapshots into the views, results and
 * notices that the rest of the engine uses. Changes go through the controller first and are then
 * announced with a lifecycle snapshot read afresh, so listeners see the state after the change.
 * Internally a session is described by intent, presentation and phase; task and status are derived
 * from these on the way out. Completing a session yields both the controller's terminal result and
 * a fuller result built from what the recorder reported.
 */
import {
  type PublishedTransport,
  VOICE_SESSION_PHASES,
  type VoiceOutputType,
  type VoiceSessionDescriptor,
  type VoiceSessionLifecycleSnapshot,
  type VoiceSessionSnapshot,
  type VoiceSessionTerminalResult,
  type VoiceSessionTerminalStatus,
  type VoiceSessionView,
} from "../../../src/shared/engine/session-model.ts";
import type {
  RequestTexts,
  StopIntent,
  TriggerContext,
  VoiceSessionTask,
} from "../../../src/shared/engine/voice-types.ts";
import { createNotice } from "../../../src/shared/notice.ts";
import {
  createVoiceSessionController,
  type VoiceSessionBeginOptions,
} from "./session-controller.ts";

/** How a request ended, as its recorder knows it. */
interface VoiceSessionOutcome extends Partial<RequestTexts> {
  sessionId?: string;
  revision?: number;
  status?: VoiceSessionTerminalStatus;
  transcript?: string;
  text?: string;
  content?: string;
  error?: string;
  warning?: string;
  copilotOutputType?: VoiceOutputType;
  executionModeUsed?: "local" | "cloud" | "";
}

interface VoiceSessionResult extends RequestTexts {
  sessionId: string;
  revision: number;
  task: VoiceSessionTask;
  status: VoiceSessionTerminalStatus;
  copilotOutputType: VoiceOutputType;
  executionModeUsed: "local" | "cloud" | "";
}

interface FinishedVoiceSession extends VoiceSessionView {
  completedAtMs: number;
  result: VoiceSessionResult;
}

/**
 * Status is a plain string here because a descriptor's status need not be a known phase. Transport
 * accepts both the outward "local" and the inner "local-realtime".
 */
type VoiceSessionPatch = Partial<
  Omit<VoiceSessionSnapshot, "transport"> &
    Omit<VoiceSessionDescriptor, "transport" | "status"> & {
      transport: PublishedTransport | "local-realtime" | "";
      status: string;
    }
>;

const controller = createVoiceSessionController();
const notice = createNotice<VoiceSessionLifecycleSnapshot>("Voice session lifecycle");

/**
 * Maps intent and presentation back to a task: "rewrite" is dictation, "ask" is copilotChat when
 * shown as "panel-only" and copilot otherwise, and any other intent counts as transcription.
 */
function getTask({ intent, presentation }: VoiceSessionSnapshot): VoiceSessionTask {
  if (intent === "rewrite") return "dictation";
  if (intent !== "ask") return "transcription";
  return presentation === "panel-only" ? "copilotChat" : "copilot";
}

/**
 * Hides the inner name "local-realtime" behind "local" and turns a missing transport into an empty
 * string. updateVoiceSession makes the opposite translation, so the two must change together.
 */
function toView(snapshot: VoiceSessionSnapshot): VoiceSessionView {
  return {
    ...snapshot,
    task: getTask(snapshot),
    transport: snapshot.transport === "local-realtime" ? "local" : (snapshot.transport ?? ""),
    status: snapshot.phase,
  };
}

/**
 * Takes the first truthy value, so empty strings are passed over like missing ones. With finalText
 * "" and content "Hi" the result is "Hi"; with nothing usable it is "".
 */
function firstText(...values: unknown[]): string {
  const value = values.find(Boolean);
  return value === undefined ? "" : String(value);
}

/**
 * Normalizes an outcome into a result with every field filled. Identity and task come from the
 * snapshot, not the outcome; an unknown or missing status becomes "success", and an output type
 * other than "display" becomes "paste".
 */
function toResult(
  outcome: VoiceSessionOutcome,
  snapshot: VoiceSessionSnapshot,
): VoiceSessionResult {
  const { status, executionModeUsed } = outcome;
  const read = (...values: unknown[]) => firstText(...values).trim();
  return {
    sessionId: snapshot.sessionId,
    revision: snapshot.revision,
    task: getTask(snapshot),
    status:
      status === "warning" || status === "error" || status === "cancelled" ? status : "success",
    rawText: read(outcome.rawText, outcome.transcript, outcome.text),
    cleanedText: read(outcome.cleanedText),
    llmInputText: read(outcome.llmInputText),
    llmOutput: read(outcome.llmOutput),
    finalText: read(outcome.finalText, outcome.content, outcome.text),
    errorMessage: read(outcome.errorMessage, outcome.error),
    warningMessage: read(outcome.warningMessage, outcome.warning),
    infoMessage: read(outcome.infoMessage),
    copilotOutputType: outcome.copilotOutputType === "display" ? "display" : "paste",
    executionModeUsed:
      executionModeUsed === "local" || executionModeUsed === "cloud" ? executionModeUsed : "",
  };
}

export function getActiveVoiceSession(): VoiceSessionView | null {
  const snapshot = controller.getSnapshot();
  return snapshot && toView(snapshot);
}

export function getLastVoiceSessionTerminalResult(): VoiceSessionTerminalResult | null {
  return controller.getTerminal();
}

export function getVoiceSessionLifecycleSnapshot(): VoiceSessionLifecycleSnapshot {
  return { active: getActiveVoiceSession(), terminal: controller.getTerminal() };
}

const notify = () => notice.emit(getVoiceSessionLifecycleSnapshot());

export const subscribeVoiceSessionLifecycle = notice.subscribe;

export function beginVoiceSession({
  triggerContext,
  ...options
}: VoiceSessionBeginOptions & { triggerContext?: TriggerContext | null } = {}): VoiceSessionView {
  // An explicit trigger wins over triggerContext, which is taken out of the options so that the
  // controller receives just the one field.
  const snapshot = controller.begin({
    ...options,
    trigger: options.trigger ?? triggerContext ?? null,
  });
  notify();
  return toView(snapshot);
}

export function updateVoiceSession(patch: VoiceSessionPatch): VoiceSessionView | null {
  const { transport, ...fields } = patch;
  // Only a status that is also a known phase moves the session on. With any other status the phase
  // is left out of the update, while the remaining fields still go through.
  const phase = VOICE_SESSION_PHASES.find((known) => known === patch.status);
  // An empty or missing transport is omitted, so that it does not overwrite the one already
  // stored. A patch with "local" is stored as "local-realtime" and read back as "local" by toView.
  const snapshot = controller.update({
    ...fields,
    ...(transport ? { transport: transport === "local" ? "local-realtime" : transport } : {}),
    ...(phase ? { phase } : {}),
  });
  notify();
  return snapshot && toView(snapshot);
}

export function switchActiveVoiceSessionTask(task: VoiceSessionTask): boolean {
  // Listeners are notified even when the controller returns null; the boolean tells the caller
  // whether there was a session to switch.
  const snapshot = controller.switchModeSync({ task });
  notify();
  return snapshot !== null;
}

export function markVoiceSessionStopping(intent: StopIntent = "process"): VoiceSessionView | null {
  const snapshot = controller.stopSync({ intent });
  notify();
  return snapshot && toView(snapshot);
}

/** Its user speaks on. What becomes of it is told later, under its id. */
export function letGoOfVoiceSession(): void {
  controller.letGo();
  notify();
}

export function completeVoiceSession(outcome: VoiceSessionOutcome): FinishedVoiceSession | null {
  // Read before completion, because the view and the result returned below are built from the
  // session as it was while still open.
  const snapshot = controller.getSnapshot(outcome.sessionId);
  if (!snapshot) return null;
  // Id and revision are passed on only when the outcome has usable ones. If the controller refuses
  // the completion, null is returned and nobody is notified.
  const terminal = controller.completeSync({
    ...(typeof outcome.sessionId === "string" ? { sessionId: outcome.sessionId } : {}),
    ...(Number.isInteger(outcome.revision) ? { revision: Number(outcome.revision) } : {}),
    status: outcome.status ?? "success",
    outputText: firstText(outcome.finalText, outcome.content, outcome.text),
    outputType: outcome.copilotOutputType === "display" ? "display" : "paste",
    errorMessage: firstText(outcome.errorMessage, outcome.error),
  });
  if (!terminal) return null;
  notify();
  // The snapshot's phase still dates from before the end, so the terminal status has to overwrite
  // it after the spread.
  return {
    ...toView(snapshot),
    status: terminal.status,
    completedAtMs: Date.now(),
    result: toResult(outcome, snapshot),
  };
}

export function cancelVoiceSession(
  reason = "",
  sessionId?: string,
): (FinishedVoiceSession & { terminal: VoiceSessionTerminalResult }) | null {
  // Cancelling is completing with status "cancelled" and the reason as error text. The terminal is
  // fetched afterwards, since it exists only once the completion has gone through; null means that
  // nothing was cancelled.
  const cancelled = completeVoiceSession({
    status: "cancelled",
    errorMessage: reason,
    ...(sessionId !== undefined && { sessionId }),
  });
  const terminal = controller.getTerminal();
  return cancelled && terminal && { ...cancelled, terminal };
}

export function resetVoiceSessionLifecycle(): void {
  controller.reset();
  notify();
}
