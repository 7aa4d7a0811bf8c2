const MIN_MS = 45_000;
const MAX_MS = 180_000;
const SLACK_MS = 30_000;

/** For what was spoken that long to be uploaded, understood and answered, up to the first words. */
export const getProcessingLimitMs = (recordingDurationMs: number): number =>
  Math.min(MAX_MS, Math.max(MIN_MS, Math.round(4 * recordingDurationMs + SLACK_MS)));
