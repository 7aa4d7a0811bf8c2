/*
 * Names the sets of renderer surfaces, one page alone or several together, as frozen lists whose
 * members the compiler checks against the keys of `SURFACE_PAGES`.
 */
import { RENDERER_SURFACES, type RendererSurface } from "./surface-pages.ts";

/**
 * The rest parameter makes a new array for each call, so the freeze touches no list of the caller.
 */
const group = (...surfaces: RendererSurface[]): readonly RendererSurface[] =>
  Object.freeze(surfaces);

export const main = group("main");
export const engine = group("engine");
export const overlay = group("overlay");
export const preview = group("overlay-preview");
export const panel = group("copilot-panel");
export const mainEngine = group("main", "engine");
export const enginePanel = group("engine", "copilot-panel");
export const overlayPanel = group("overlay", "copilot-panel");
export const mainEnginePanel = group("main", "engine", "copilot-panel");
export const mainEngineOverlay = group("main", "engine", "overlay");
export const mainEngineOverlayPanel = group("main", "engine", "overlay", "copilot-panel");
/**
 * Derived from `SURFACE_PAGES`: a page added there joins this group without an edit here.
 */
export const all = RENDERER_SURFACES;
