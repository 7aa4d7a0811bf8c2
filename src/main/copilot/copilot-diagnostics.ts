/** Ids, lengths and flags only: these are the user's questions and the answers to them. */
export function logCopilotDiagnostic(event: string, details: object): void {
  console.info(`[copilot-panel-diagnostic] ${event}`, JSON.stringify(details));
}
