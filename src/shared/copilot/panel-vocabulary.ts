import type { CopilotOutputType, CopilotTransport } from "./panel-messages.ts";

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
