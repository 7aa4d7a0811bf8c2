import type { OverlayToastTiming } from "../../src/shared/overlay/overlay-payload.ts";
import {
  normalizeOverlaySession,
  type OverlayAppBadge,
  type OverlayMode,
  type OverlayPhase,
  type OverlaySession,
} from "../../src/shared/overlay/overlay-session.ts";
import type {
  OverlayToastAction,
  OverlayToastDestination,
  OverlayToastVariant,
} from "../../src/shared/overlay/overlay-toast.ts";

export type OverlayViewMode = OverlayMode | "idle-line" | "toast";

export interface OverlayToastView {
  title: string;
  message: string;
  variant: OverlayToastVariant;
  destination: OverlayToastDestination | null;
  action: OverlayToastAction | null;
  diagnosticText: string;
  timing: OverlayToastTiming;
}

/** What the page draws of one payload. */
export interface OverlayViewState {
  generation: number;
  sequence: number;
  phase: OverlayPhase;
  active: boolean;
  mode: OverlayViewMode;
  copilotAvailable: boolean;
  copilotUnavailableReason: string;
  improveWritingEnabled: boolean;
  includeScreenshot: boolean;
  idleHovered: boolean;
  dictationShortcut: string;
  latched: boolean;
  appBadge: OverlayAppBadge | null;
  processing: boolean;
  disabled: boolean;
  statusText: string;
  statusTooltip: string;
  meetingTimerText: string;
  toast: OverlayToastView | null;
}

export const INITIAL_OVERLAY_VIEW: Readonly<OverlayViewState> = Object.freeze({
  generation: 0,
  sequence: 0,
  phase: "hidden",
  active: false,
  mode: "none",
  copilotAvailable: true,
  copilotUnavailableReason: "",
  improveWritingEnabled: false,
  includeScreenshot: true,
  idleHovered: false,
  dictationShortcut: "",
  latched: false,
  appBadge: null,
  processing: false,
  disabled: false,
  statusText: "",
  statusTooltip: "",
  meetingTimerText: "",
  toast: null,
});

type Fields = Record<string, unknown>;

const isRecord = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);
const toText = (value: unknown): string => (typeof value === "string" ? value : "");
const toTrimmedText = (value: unknown): string => toText(value).trim();

function toRoundedNumber(value: unknown, least: number, fallback: number): number {
  return typeof value === "number" && Number.isFinite(value)
    ? Math.max(least, Math.round(value))
    : fallback;
}

function readToastVariant(value: unknown): OverlayToastVariant {
  return value === "warning" || value === "error" || value === "success" ? value : "info";
}

function readToastDestination(value: unknown): OverlayToastDestination | null {
  if (!isRecord(value) || value.kind !== "settings" || typeof value.section !== "string") {
    return null;
  }
  return { kind: "settings", section: value.section };
}

function readToastAction(value: unknown): OverlayToastAction | null {
  if (!isRecord(value) || typeof value.kind !== "string") return null;
  const requestId = toTrimmedText(value.requestId);
  return {
    kind: value.kind,
    label: toTrimmedText(value.label) || "Retry",
    ...(requestId ? { requestId } : {}),
  };
}

function readToastTiming(value: unknown): OverlayToastTiming {
  const timing = isRecord(value) ? value : {};
  return {
    durationMs: toRoundedNumber(timing.durationMs, 1, 1),
    remainingMs: toRoundedNumber(timing.remainingMs, 0, 0),
    paused: timing.paused === true,
    updatedAtMs: toRoundedNumber(timing.updatedAtMs, Number.NEGATIVE_INFINITY, Date.now()),
  };
}

function readToast(toast: Fields): OverlayToastView {
  return {
    title: toText(toast.title),
    message: toText(toast.message),
    variant: readToastVariant(toast.variant),
    destination: readToastDestination(toast.destination),
    action: readToastAction(toast.action),
    diagnosticText: toText(toast.diagnosticText),
    timing: readToastTiming(toast.timing),
  };
}

function readAppBadge(value: unknown): OverlayAppBadge | null {
  if (!isRecord(value)) return null;
  return {
    iconDataUrl: toText(value.iconDataUrl),
    letter: toText(value.letter),
    label: toText(value.label),
    loading: value.loading === true,
  };
}

function buildIndicatorView(session: OverlaySession, details: Fields): Partial<OverlayViewState> {
  const { phase, mode, text } = session;
  const processing = phase === "processing";
  const active = processing || phase === "starting" || phase === "recording";
  return {
    active,
    processing,
    disabled: processing,
    mode: active ? mode : "none",
    copilotAvailable: details.copilotAvailable !== false,
    copilotUnavailableReason: toTrimmedText(details.copilotUnavailableReason),
    improveWritingEnabled: Boolean(details.improveWritingEnabled),
    includeScreenshot: details.includeScreenshot !== false,
    latched: details.latched === true && active && !processing,
    appBadge: readAppBadge(details.appBadge),
    statusText: toTrimmedText(details.statusText) || text.trim(),
    statusTooltip: toTrimmedText(details.statusTooltip),
    meetingTimerText: mode === "meeting" ? toTrimmedText(details.meetingTimerText) : "",
  };
}

/** Draws something of any payload: what is no legal session becomes the hidden view. */
export function buildOverlayViewState(payload: unknown): OverlayViewState {
  const session = normalizeOverlaySession(payload);
  const details: Fields = { ...session.overlay };
  const { generation, sequence, phase } = session;
  const view = { ...INITIAL_OVERLAY_VIEW, generation, sequence, phase };
  if (phase === "idle") {
    return {
      ...view,
      active: true,
      mode: "idle-line",
      idleHovered: details.idleHovered === true,
      dictationShortcut: toText(details.dictationShortcut),
    };
  }
  if (phase === "toast" && isRecord(details.toast)) {
    return { ...view, active: true, mode: "toast", toast: readToast(details.toast) };
  }
  return { ...view, ...buildIndicatorView(session, details) };
}

export function getStatusLine({ statusText, phase }: OverlayViewState): string {
  return statusText || (phase === "starting" ? "Starting..." : "Processing...");
}

/** Hands-free: the recording goes on after the hotkey was released. */
export function isLatchedRecording({ latched, active, phase }: OverlayViewState): boolean {
  return latched && active && phase === "recording";
}

/** The mode that the switcher shows, or null while there is none. */
export function getSwitcherMode(view: OverlayViewState): "transcription" | "copilot" | null {
  if (!isLatchedRecording(view)) return null;
  return view.mode === "transcription" || view.mode === "copilot" ? view.mode : null;
}

/**
 * After a status line the pill fades out with its last words instead of collapsing into an empty
 * pill first. Null when the next view is drawn as it is.
 */
export function getHeldView(
  drawn: OverlayViewState,
  isHeld: boolean,
  next: OverlayViewState,
): OverlayViewState | null {
  const showsStatus = drawn.active && (drawn.phase === "starting" || drawn.phase === "processing");
  if (next.phase !== "hidden" || !(showsStatus || isHeld)) return null;
  const { generation, sequence } = next;
  return { ...drawn, active: false, latched: false, disabled: true, generation, sequence };
}
