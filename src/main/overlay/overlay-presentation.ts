import type { OverlayPaintAck } from "../../shared/overlay/overlay-payload.ts";
import { OVERLAY_LIFECYCLE_TIMING } from "./overlay-lifecycle-timing.ts";

export type OverlayPaintSurface = "overlay" | "preview";

export interface OverlaySurfacePaintState {
  /** Page loads begun so far. */
  generation: number;
  loaded: boolean;
  lastPaintedSequence: number;
  firstPaintReported: boolean;
  /** What must have been painted before the window is shown, or hidden; 0 for nothing. */
  pendingShowSequence: number;
  pendingHideSequence: number;
}

export type OverlayPaintResult =
  | (OverlaySurfacePaintState & {
      accepted: false;
      reason: "invalid" | "stale-generation" | "stale-sequence";
    })
  | (OverlaySurfacePaintState & {
      accepted: true;
      firstPaint: boolean;
      showReady: boolean;
      hideReady: boolean;
      sequence: number;
    });

const createSurface = (generation = 0): OverlaySurfacePaintState => ({
  generation,
  loaded: false,
  lastPaintedSequence: 0,
  firstPaintReported: false,
  pendingShowSequence: 0,
  pendingHideSequence: 0,
});

function toCounter(value: unknown): number | null {
  const number = value === undefined || value === null ? Number.NaN : Number(value);
  return Number.isInteger(number) && number >= 0 ? number : null;
}

/** Knows which load of each page is current and what that page has painted. */
export function createOverlayPresentationController() {
  const surfaces = { overlay: createSurface(), preview: createSurface() };
  // Never reset, not even when a page reloads: a late answer must not fit a new payload.
  let overlaySequence = 0;
  let previewSequence = 0;

  const surface = (name: OverlayPaintSurface): OverlaySurfacePaintState => {
    if (!Object.hasOwn(surfaces, name)) throw new Error(`Unknown overlay surface: ${name}`);
    return surfaces[name];
  };

  return {
    nextOverlaySequence: () => ++overlaySequence,
    nextPreviewSequence: () => ++previewSequence,
    getPreviewSequence: () => previewSequence,
    getGeneration: (name: OverlayPaintSurface) => surface(name).generation,
    snapshot: (name: OverlayPaintSurface) => ({ ...surface(name) }),

    beginRendererLoad(name: OverlayPaintSurface) {
      surfaces[name] = createSurface(surface(name).generation + 1);
      return { ...surfaces[name] };
    },

    markLoaded(name: OverlayPaintSurface): void {
      surface(name).loaded = true;
    },

    /** A page that still loads has missed no paint. Once it is there, its window is asked for anew. */
    getPaintTimeoutMs: (name: OverlayPaintSurface, paintTimeoutMs: number): number =>
      surface(name).loaded
        ? paintTimeoutMs
        : OVERLAY_LIFECYCLE_TIMING.rendererReloadAttemptTimeoutMs,

    /** The first request wins: fast updates would keep moving the target ahead of the paints. */
    requestShow(name: OverlayPaintSurface, sequence: number): number | false {
      const state = surface(name);
      const requested = toCounter(sequence);
      if (requested === null) return false;
      state.pendingShowSequence ||= requested;
      return state.pendingShowSequence;
    },

    /** The latest request wins. */
    requestHide(name: OverlayPaintSurface, sequence: number): boolean {
      const state = surface(name);
      const requested = toCounter(sequence);
      if (requested === null) return false;
      state.pendingHideSequence = requested;
      return true;
    },

    clearPendingShow(name: OverlayPaintSurface) {
      surface(name).pendingShowSequence = 0;
    },
    clearPendingHide(name: OverlayPaintSurface) {
      surface(name).pendingHideSequence = 0;
    },

    markPainted(name: OverlayPaintSurface, paint: Partial<OverlayPaintAck>): OverlayPaintResult {
      const state = surface(name);
      const generation = toCounter(paint?.generation);
      const sequence = toCounter(paint?.sequence);
      const refuse = (reason: "invalid" | "stale-generation" | "stale-sequence") =>
        ({ accepted: false, reason, ...state }) as const;
      if (generation === null || sequence === null) return refuse("invalid");
      if (generation !== state.generation) return refuse("stale-generation");
      if (sequence < state.lastPaintedSequence) return refuse("stale-sequence");

      const firstPaint = !state.firstPaintReported;
      state.firstPaintReported = true;
      state.lastPaintedSequence = sequence;
      const reaches = (pending: number) => pending > 0 && sequence >= pending;
      return {
        accepted: true,
        firstPaint,
        showReady: reaches(state.pendingShowSequence),
        hideReady: reaches(state.pendingHideSequence),
        ...state,
        sequence,
      };
    },
  };
}
