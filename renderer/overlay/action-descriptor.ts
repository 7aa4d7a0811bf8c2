/*
 * Translates the markup of a control into a typed descriptor and decides whether that descriptor
 * may act in the present state. Parsing needs no state, while the enablement check takes the
 * current view and the state of the element as its context. Both are pure functions, so the caller
 * can ask again whenever the view changes.
 */
import type { OverlayActionType } from "../../src/shared/overlay/overlay-action.ts";
import type { OverlayPhase } from "../../src/shared/overlay/overlay-session.ts";
import type { OverlayViewMode } from "./view-state.ts";

/**
 * The mode switch is left out because it needs a target and is parsed separately.
 */
const PLAIN_ACTIONS = [
  "cancel",
  "open_chat",
  "start_transcription",
  "stop",
  "toast_click",
  "toast_copy_details",
  "toast_dismiss",
  "toggle_improve",
  "toggle_screenshot",
] as const satisfies readonly OverlayActionType[];
type PlainAction = (typeof PLAIN_ACTIONS)[number];

export type OverlayActionDescriptor =
  { type: PlainAction } | { type: "switch_mode"; targetMode: "transcription" | "copilot" };

/** What a control does, by its markup; null when the element is no control. */
export function parseOverlayActionDescriptor(
  action: string | undefined,
  targetMode?: string,
): OverlayActionDescriptor | null {
  if (action === "switch_mode") {
    if (targetMode !== "transcription" && targetMode !== "copilot") return null;
    return { type: action, targetMode };
  }
  const type = PLAIN_ACTIONS.find((known) => known === action);
  return type ? { type } : null;
}

interface OverlayActionContext {
  currentMode: OverlayViewMode;
  phase: OverlayPhase;
  processing: boolean;
  disabled: boolean;
  elementDisabled: boolean;
}

export function isOverlayActionEnabled(
  descriptor: OverlayActionDescriptor,
  { currentMode, phase, processing, disabled, elementDisabled }: OverlayActionContext,
): boolean {
  // The order of these checks carries the rules: a disabled element beats everything, then toasts
  // pass, then cancelling while processing, and only then does the busy check refuse the rest.
  if (elementDisabled) return false;
  if (descriptor.type.startsWith("toast_")) return true;
  if (processing && descriptor.type === "cancel") return true;
  if (processing || disabled) return false;
  switch (descriptor.type) {
    case "open_chat":
      return currentMode === "copilot" && phase === "recording";
    case "start_transcription":
      return currentMode === "idle-line";
    case "switch_mode":
      // Switching to the mode already in use is refused.
      return phase === "recording" && descriptor.targetMode !== currentMode;
    default:
      return true;
  }
}
