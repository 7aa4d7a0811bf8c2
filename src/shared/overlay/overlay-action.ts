import type { OverlayToastAction } from "./overlay-toast.ts";

export const OVERLAY_ACTION_TYPES = Object.freeze([
  "start_transcription",
  "stop",
  "cancel",
  "toggle_improve",
  "toggle_screenshot",
  "open_chat",
  "switch_mode",
  "toast_hover",
  "toast_click",
  "toast_copy_details",
  "toast_dismiss",
  "idle_hover",
] as const);
export type OverlayActionType = (typeof OVERLAY_ACTION_TYPES)[number];

/** What the user did on the overlay or the copilot panel. */
export interface OverlayAction {
  type: OverlayActionType;
  actionId?: string;
  mode?: string;
  targetMode?: string;
  triggeredAtMs?: number;
  hovered?: boolean;
  source?: string;
  event?: string;
  hotkey?: string;
  /** Without a section the settings screen chooses. */
  destination?: { kind: "settings"; section?: string } | null;
  action?: OverlayToastAction | null;
  diagnosticText?: string;
}

export interface OverlayActionResult {
  success: boolean;
  actionId: string;
  error?: string;
}

/** How the pill's pointer handling recovered or ended; for the log only. */
export interface OverlayInputHealth {
  event:
    | "action-missing-down-recovered"
    | "duplicate-action-suppressed"
    | "drag-completed"
    | "drag-missing-down-recovered"
    | "resize-completed"
    | "resize-missing-down-recovered";
  action?: string;
  mode?: string;
  reason?: string;
  success?: boolean;
}
