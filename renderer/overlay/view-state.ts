import type {
  OverlayIndicatorPayload,
  OverlayPayload,
  OverlayToastTiming,
} from "../../src/shared/overlay/overlay-payload.ts";
import type {
  OverlayAppBadge,
  OverlayMode,
  OverlayPhase,
} from "../../src/shared/overlay/overlay-session.ts";
import type { OverlayToast } from "../../src/shared/overlay/overlay-toast.ts";

export type OverlayViewMode = OverlayMode | "idle-line" | "toast";

export type OverlayToastView = OverlayToast & { timing: OverlayToastTiming };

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
  /** A text is on its way that the user may still do without. A meeting is never thrown away. */
  cancelable: boolean;
  disabled: boolean;
  statusText: string;
  statusTooltip: string;
  /** What somebody who speaks has to know meanwhile. */
  notice: string;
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
  cancelable: false,
  disabled: false,
  statusText: "",
  statusTooltip: "",
  notice: "",
  meetingTimerText: "",
  toast: null,
});

function buildIndicatorView(payload: OverlayIndicatorPayload): Partial<OverlayViewState> {
  const { phase, mode, text } = payload;
  const details = payload.overlay ?? {};
  const processing = phase === "processing";
  return {
    active: true,
    processing,
    cancelable: processing && mode !== "meeting",
    disabled: processing,
    mode,
    copilotAvailable: details.copilotAvailable !== false,
    copilotUnavailableReason: details.copilotUnavailableReason ?? "",
    improveWritingEnabled: details.improveWritingEnabled === true,
    includeScreenshot: details.includeScreenshot !== false,
    latched: details.latched === true && !processing,
    appBadge: details.appBadge ?? null,
    statusText: details.statusText || text,
    statusTooltip: details.statusTooltip ?? "",
    notice: (phase === "recording" && details.statusText) || "",
    meetingTimerText: (mode === "meeting" && details.meetingTimerText) || "",
  };
}

export function buildOverlayViewState(payload: OverlayPayload): OverlayViewState {
  const { generation, sequence, phase } = payload;
  const view = { ...INITIAL_OVERLAY_VIEW, generation, sequence, phase };
  switch (payload.phase) {
    case "hidden":
      return view;
    case "idle":
      return { ...view, active: true, mode: "idle-line", ...payload.overlay };
    case "toast":
      return { ...view, active: true, mode: "toast", toast: payload.overlay.toast };
    default:
      return { ...view, ...buildIndicatorView(payload) };
  }
}

export function getStatusLine({ statusText, phase }: OverlayViewState): string {
  return statusText || (phase === "starting" ? "Starting..." : "Processing...");
}

/** Hands-free: the recording goes on after the hotkey was released. */
export function isLatchedRecording({ latched, active, phase }: OverlayViewState): boolean {
  return latched && active && phase === "recording";
}

/** Under the pointer the pill shows its controls; of a text on its way, how to do without it. */
export const hasControls = ({ phase, cancelable }: OverlayViewState): boolean =>
  phase === "recording" || cancelable;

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
