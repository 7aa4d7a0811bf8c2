/** The stages of its start that the main page may report. */
export const STARTUP_RENDERER_MILESTONES = Object.freeze([
  "html-dom-content-loaded",
  "html-first-paint",
  "renderer-entry-evaluated",
  "renderer-root-rendered",
  "renderer-crash-reporting-started",
  "main-ui-interactive",
] as const);

export type StartupRendererMilestone = (typeof STARTUP_RENDERER_MILESTONES)[number];
