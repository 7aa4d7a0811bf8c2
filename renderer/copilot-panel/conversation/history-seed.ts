import type { CopilotHistorySeed } from "../../../src/shared/copilot/panel-messages.ts";

/** What is said of a question that was typed here: its own words, now. */
export const EMPTY_HISTORY_SEED: CopilotHistorySeed = Object.freeze({
  startedAt: "",
  transcriptRaw: "",
  transcriptCleaned: "",
  windowInfo: null,
  screenshotDataUrl: null,
  audio: null,
  audioDurationMs: null,
});
