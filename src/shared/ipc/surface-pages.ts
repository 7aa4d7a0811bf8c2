/** Every page that may talk to the controller, and where it lies in the folder of built pages. */
export const SURFACE_PAGES = Object.freeze({
  main: "renderer/main.html",
  engine: "renderer/engine.html",
  overlay: "renderer/overlay.html",
  "overlay-preview": "renderer/overlay-preview.html",
  "copilot-panel": "renderer/copilot-panel.html",
} as const);

export type RendererSurface = keyof typeof SURFACE_PAGES;

export const RENDERER_SURFACES = Object.freeze(
  Object.keys(SURFACE_PAGES),
) as readonly RendererSurface[];
