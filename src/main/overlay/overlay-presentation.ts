import type { OverlayPaintAck } from "../../shared/overlay/overlay-payload.ts";
import { OVERLAY_LIFECYCLE_TIMING } from "../surfaces/overlay-lifecycle-timing.ts";

type OverlayPaintSurface = "overlay" | "preview";

interface OverlaySurfacePaintState {
  /** Page loads begun so far. */
  generation: number;
  loaded: boolean;
  lastPaintedSequence: number;
  /** What must have been painted before the window is shown, or hidden; 0 for nothing. */
  pendingShowSequence: number;
  pendingHideSequence: number;
}

export interface OverlayPaintResult {
  /** False for a page that was replaced, and for a payload older than the last one painted. */
  accepted: boolean;
  /** Since the page was loaded. */
  firstPaint: boolean;
}

const createSurface = (generation = 0): OverlaySurfacePaintState => ({
  generation,
  loaded: false,
  lastPaintedSequence: 0,
  pendingShowSequence: 0,
  pendingHideSequence: 0,
});

/** Knows which load of each page is current and what that page has painted. */
export function createOverlayPresentationController() {
  const surfaces = { overlay: createSurface(), preview: createSurface() };
  // Never reset, not even when a page reloads: a late answer must not fit a new payload.
  let overlaySequence = 0;
  let previewSequence = 0;

  return {
    nextOverlaySequence: () => ++overlaySequence,
    nextPreviewSequence: () => ++previewSequence,
    getPreviewSequence: () => previewSequence,
    getGeneration: (name: OverlayPaintSurface) => surfaces[name].generation,
    snapshot: (name: OverlayPaintSurface) => ({ ...surfaces[name] }),

    beginRendererLoad(name: OverlayPaintSurface): void {
      surfaces[name] = createSurface(surfaces[name].generation + 1);
    },

    markLoaded(name: OverlayPaintSurface): void {
      surfaces[name].loaded = true;
    },

    /**
     * A page that still loads has missed no paint, and its first one takes longer where all pages start
     * at once: to load it again would take longer still.
     */
    getPaintTimeoutMs(name: OverlayPaintSurface, paintTimeoutMs: number): number {
      const { loaded, lastPaintedSequence } = surfaces[name];
      if (!loaded) return OVERLAY_LIFECYCLE_TIMING.rendererReloadAttemptTimeoutMs;
      if (lastPaintedSequence > 0) return paintTimeoutMs;
      return OVERLAY_LIFECYCLE_TIMING.rendererHealthTimeoutMs;
    },

    /** The first request wins: fast updates would keep moving the target ahead of the paints. */
    requestShow(name: OverlayPaintSurface, sequence: number): void {
      surfaces[name].pendingShowSequence ||= sequence;
    },

    /** The latest request wins. */
    requestHide(name: OverlayPaintSurface, sequence: number): void {
      surfaces[name].pendingHideSequence = sequence;
    },

    clearPendingShow(name: OverlayPaintSurface): void {
      surfaces[name].pendingShowSequence = 0;
    },
    clearPendingHide(name: OverlayPaintSurface): void {
      surfaces[name].pendingHideSequence = 0;
    },

    markPainted(
      name: OverlayPaintSurface,
      { generation, sequence }: OverlayPaintAck,
    ): OverlayPaintResult {
      const surface = surfaces[name];
      const { lastPaintedSequence } = surface;
      const accepted = generation === surface.generation && sequence >= lastPaintedSequence;
      if (accepted) surface.lastPaintedSequence = sequence;
      return { accepted, firstPaint: accepted && lastPaintedSequence === 0 };
    },
  };
}
