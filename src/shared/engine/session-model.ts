import { trimmed } from "../trimmed.ts";
import { isFiniteNumber, isRecord } from "../value-kinds.ts";
import {
  type RecordingTransport,
  type TriggerContext,
  VOICE_SESSION_TASKS,
  type VoiceSessionTask,
} from "./voice-types.ts";

const VOICE_SESSION_INTENTS = Object.freeze(["transcribe", "rewrite", "ask"] as const);
export type VoiceSessionIntent = (typeof VOICE_SESSION_INTENTS)[number];

const VOICE_SESSION_PRESENTATIONS = Object.freeze([
  "paste-only",
  "panel-only",
  "model-selected",
] as const);
export type VoiceSessionPresentation = (typeof VOICE_SESSION_PRESENTATIONS)[number];

export const VOICE_SESSION_PHASES = Object.freeze([
  "starting",
  "recording",
  "stopping",
  "processing",
  "delivering",
] as const);
export type VoiceSessionPhase = (typeof VOICE_SESSION_PHASES)[number];

/** How descriptors and published views name a transport: the local recorder is just "local". */
export type PublishedTransport = "local" | Exclude<RecordingTransport, "local-realtime">;

export type VoiceSessionTerminalStatus = "success" | "warning" | "error" | "cancelled";
export type VoiceOutputType = "paste" | "display";

export interface VoiceSessionSnapshot {
  sessionId: string;
  /** Rises with every change. */
  revision: number;
  intent: VoiceSessionIntent;
  presentation: VoiceSessionPresentation;
  phase: VoiceSessionPhase;
  transport: RecordingTransport | null;
  trigger: TriggerContext | null;
  latched: boolean;
  stopIntent: "process" | "cancel" | null;
  startedAtMs: number;
  stoppedAtMs: number | null;
  requestId: string;
  screenshotIncluded: boolean;
  selectedTextIncluded: boolean;
}

export interface VoiceSessionTerminalResult {
  sessionId: string;
  revision: number;
  status: VoiceSessionTerminalStatus;
  outputText: string;
  outputType: VoiceOutputType;
  errorMessage: string;
}

interface VoiceSessionTrigger {
  source: string;
  event: string;
  hotkey: string;
  triggeredAtMs: number;
}

export interface VoiceSessionDescriptor {
  id: string;
  requestId: string;
  task: VoiceSessionTask;
  transport: PublishedTransport | "";
  triggerContext: VoiceSessionTrigger | null;
  startedAtMs: number;
  status: "starting" | "recording";
}

/** The active session as the views read it. The last two fields join it once its recorder runs. */
export interface VoiceSessionView extends Omit<VoiceSessionSnapshot, "transport"> {
  task: VoiceSessionTask;
  transport: PublishedTransport | "";
  status: VoiceSessionPhase | VoiceSessionTerminalStatus;
  id?: string;
  triggerContext?: VoiceSessionTrigger | null;
}

export interface VoiceSessionLifecycleSnapshot {
  active: VoiceSessionView | null;
  /** Stays until the next session finishes. */
  terminal: VoiceSessionTerminalResult | null;
}

const LEGAL_MOVES: Record<VoiceSessionPhase, readonly VoiceSessionPhase[]> = {
  starting: ["recording", "stopping", "processing"],
  recording: ["stopping", "processing"],
  stopping: ["processing", "delivering"],
  processing: ["delivering"],
  delivering: [],
};

const INTENT_OF_TASK: Record<VoiceSessionTask, VoiceSessionIntent> = {
  transcription: "transcribe",
  dictation: "rewrite",
  copilot: "ask",
  copilotChat: "ask",
};

const PRESENTATION_OF_TASK: Record<VoiceSessionTask, VoiceSessionPresentation> = {
  transcription: "paste-only",
  dictation: "paste-only",
  copilot: "model-selected",
  copilotChat: "panel-only",
};

const PUBLISHED_TRANSPORTS: readonly unknown[] = ["local", "batch", "realtime", "request"];

const isPhase = (value: unknown): value is VoiceSessionPhase =>
  (VOICE_SESSION_PHASES as readonly unknown[]).includes(value);

export function isLegalVoiceSessionTransition(from: unknown, to: unknown): boolean {
  return isPhase(from) && isPhase(to) && LEGAL_MOVES[from].includes(to);
}

export function normalizeMutableVoiceSessionTask(value: unknown): VoiceSessionTask | null {
  return VOICE_SESSION_TASKS.find((task) => task === value) ?? null;
}

function normalizeVoiceSessionTask(value: unknown): VoiceSessionTask {
  return normalizeMutableVoiceSessionTask(value) ?? "transcription";
}

export function normalizeVoiceSessionTransport<Fallback extends PublishedTransport | "" = "">(
  value: unknown,
  fallback?: Fallback,
): PublishedTransport | Fallback {
  return PUBLISHED_TRANSPORTS.includes(value)
    ? (value as PublishedTransport)
    : (fallback ?? ("" as Fallback));
}

export function getVoiceSessionIntent(task: unknown): VoiceSessionIntent {
  return INTENT_OF_TASK[normalizeVoiceSessionTask(task)];
}

export function getVoiceSessionPresentation(
  task: unknown,
  presentation?: unknown,
): VoiceSessionPresentation {
  return (
    VOICE_SESSION_PRESENTATIONS.find((known) => known === presentation) ??
    PRESENTATION_OF_TASK[normalizeVoiceSessionTask(task)]
  );
}

export function getSnapshotTransport(transport: unknown): RecordingTransport | null {
  const published = normalizeVoiceSessionTransport(transport);
  if (published === "") return null;
  return published === "local" ? "local-realtime" : published;
}

export function createVoiceSessionId(createdAtMs: number = Date.now()): string {
  const unique =
    globalThis.crypto?.randomUUID?.() ??
    `${Math.random().toString(36).slice(2)}${Math.random().toString(36).slice(2)}`;
  return `voice-${Math.floor(createdAtMs)}-${unique}`;
}

export function createVoiceSessionSnapshot(
  input: Pick<VoiceSessionSnapshot, "sessionId" | "intent" | "presentation"> &
    Partial<VoiceSessionSnapshot>,
): VoiceSessionSnapshot {
  return {
    sessionId: input.sessionId,
    revision: Number.isInteger(input.revision) ? Number(input.revision) : 0,
    intent: input.intent,
    presentation: input.presentation,
    phase: input.phase ?? "starting",
    transport: input.transport ?? null,
    trigger: input.trigger ?? null,
    latched: input.latched === true,
    stopIntent: input.stopIntent ?? null,
    startedAtMs: isFiniteNumber(input.startedAtMs) ? input.startedAtMs : Date.now(),
    stoppedAtMs: input.stoppedAtMs ?? null,
    requestId: input.requestId ?? "",
    screenshotIncluded: input.screenshotIncluded === true,
    selectedTextIncluded: input.selectedTextIncluded === true,
  };
}

function roundedTime(value: unknown, fallback: number): number {
  const time = value === undefined || value === null ? Number.NaN : Number(value);
  return Number.isFinite(time) ? Math.round(time) : fallback;
}

function normalizeVoiceSessionTrigger(
  trigger: unknown,
  defaultTimeMs: number = Date.now(),
): VoiceSessionTrigger | null {
  if (!isRecord(trigger)) return null;
  return {
    source: trimmed(trigger.source) || "unknown",
    event: trimmed(trigger.event),
    hotkey: trimmed(trigger.hotkey),
    triggeredAtMs: roundedTime(trigger.triggeredAtMs, defaultTimeMs),
  };
}

export function createVoiceSessionDescriptor(input: {
  id?: unknown;
  task?: unknown;
  transport?: unknown;
  triggerContext?: unknown;
  startedAtMs?: unknown;
  requestId?: unknown;
}): VoiceSessionDescriptor {
  const startedAtMs = roundedTime(input.startedAtMs, Date.now());
  return {
    id: trimmed(input.id) || createVoiceSessionId(startedAtMs),
    requestId: trimmed(input.requestId),
    task: normalizeVoiceSessionTask(input.task),
    transport: normalizeVoiceSessionTransport(input.transport),
    triggerContext: normalizeVoiceSessionTrigger(input.triggerContext, startedAtMs),
    startedAtMs,
    status: "starting",
  };
}
