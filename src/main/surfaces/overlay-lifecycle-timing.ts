export const OVERLAY_LIFECYCLE_TIMING = Object.freeze({
  hidePaintTimeoutMs: 500,
  showPaintTimeoutMs: 750,
  previewPaintTimeoutMs: 500,
  rendererHealthTimeoutMs: 5000,
  rendererReloadAttemptTimeoutMs: 15_000,
  rendererReloadRetryDelayMs: 1500,
  rendererReloadMaxAttempts: 3,
});
