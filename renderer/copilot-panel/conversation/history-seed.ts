import type { PanelHistorySeed } from "../tabs/copilot-panel-tab.ts";

export const EMPTY_HISTORY_SEED: PanelHistorySeed = Object.freeze({
  requestId: null,
  startedAt: null,
  transcriptRaw: "",
  transcriptCleaned: "",
  windowInfo: null,
  screenshotDataUrl: null,
  audio: null,
  audioDurationMs: null,
});
