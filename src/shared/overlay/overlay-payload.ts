import type { Size } from "./overlay-geometry.ts";
import type {
  ActiveOverlayMode,
  ActiveOverlayPhase,
  IndicatorOverlayDetails,
} from "./overlay-session.ts";
import type { OverlayToast } from "./overlay-toast.ts";

export interface OverlayToastTiming {
  durationMs: number;
  remainingMs: number;
  /** The pointer is on the toast, so its countdown stands still. */
  paused: boolean;
  updatedAtMs: number;
}

interface OverlayToastPayload {
  phase: "toast";
  mode: "none";
  text: "";
  overlay: { toast: OverlayToast & { timing: OverlayToastTiming } };
}

interface OverlayIdlePayload {
  phase: "idle";
  mode: "none";
  text: "";
  overlay: { idleHovered: boolean; dictationShortcut: string };
}

export interface OverlayHiddenPayload {
  phase: "hidden";
  mode: "none";
  text: "";
  overlay: null;
}

/** One type for each phase, so that a question for the phase also tells the compiler. */
export type OverlayIndicatorPayload = {
  [Phase in ActiveOverlayPhase]: {
    phase: Phase;
    mode: ActiveOverlayMode;
    text: string;
    overlay: IndicatorOverlayDetails | null;
  };
}[ActiveOverlayPhase];

/** What the controller sends on "indicator-state" to the overlay and the copilot panel. */
export type OverlayPayload = {
  /** The load of the overlay page that the payload is meant for. */
  generation: number;
  /** Grows with every payload built, also with those that are never sent: expect gaps. */
  sequence: number;
} & (OverlayToastPayload | OverlayIdlePayload | OverlayHiddenPayload | OverlayIndicatorPayload);

export type OverlayPreviewPresentationMode = "compact" | "full";

/** What the controller sends on "overlay-preview-state" to the live transcript preview. */
export interface OverlayPreviewState {
  generation: number;
  sequence: number;
  /** Grows with every recording. */
  sessionSequence: number;
  /** The sequence of the `OverlayPayload` that this was built from. */
  sourceSequence: number;
  phase: "recording" | "processing" | "hidden";
  visible: boolean;
  text: string;
  mode: "transcription" | "copilot" | "none";
  transcriptFinal: boolean;
  presentationMode: OverlayPreviewPresentationMode;
  size: Size;
  css: Record<string, string>;
}

/** A page's word that it has painted a payload. */
export interface OverlayPaintAck {
  generation: number;
  sequence: number;
}

/** The part of the overlay window that takes the pointer, relative to its top-left corner. */
export interface OverlayInteractionRegion {
  x: number;
  y: number;
  width: number;
  height: number;
  /** The page holds the pointer for a drag or a resize. */
  capturing?: boolean;
}
