import type { CopilotOutputType, CopilotTransport, PanelSessionRequest } from "./panel-messages.ts";

/** Opens the panel for a question that is still to be written. */
export const NEW_QUESTION: Readonly<PanelSessionRequest> = Object.freeze({
  origin: "tab",
  transport: "request",
  transcript: "",
  transcriptRaw: "",
  transcriptCleaned: "",
  initialScreenshots: [],
  windowInfo: null,
  selectedText: null,
  audio: null,
  contextSelection: { includeScreenshot: false },
});

/** 0 for anything that is no session id. */
export function normalizePanelSessionId(value: unknown): number {
  const id = Number(value);
  return Number.isFinite(id) && id > 0 ? Math.round(id) : 0;
}

export function normalizeCopilotTransport(value: unknown): CopilotTransport {
  return value === "realtime" || value === "batch" ? value : "request";
}

export function normalizeCopilotOutputType(value: unknown): CopilotOutputType {
  return value === "paste" ? "paste" : "display";
}
