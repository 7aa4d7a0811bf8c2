import type { CopilotHistorySeed } from "../../../src/shared/copilot/panel-messages.ts";

export const EMPTY_HISTORY_SEED: CopilotHistorySeed = Object.freeze({
  requestId: "",
  startedAt: "",
  transcriptRaw: "",
  transcriptCleaned: "",
  windowInfo: null,
  screenshotDataUrl: null,
  audio: null,
  audioDurationMs: null,
});
