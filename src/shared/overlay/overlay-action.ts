import type { overlayActionTypes, overlayInputHealthEvents } from "../ipc/validators.ts";
import type { OverlayToastAction } from "./overlay-toast.ts";

export type OverlayActionType = (typeof overlayActionTypes)[number];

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
  event: (typeof overlayInputHealthEvents)[number];
  action?: string;
  mode?: string;
  reason?: string;
  success?: boolean;
}
