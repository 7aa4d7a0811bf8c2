import type { LlmDiagnostics } from "../../../src/shared/copilot/panel-messages.ts";

export function withLlmDiagnostics<Failure>(error: Failure, diagnostics: LlmDiagnostics): Failure {
  if (typeof error === "object" && error !== null) {
    Object.assign(error, { llmDiagnostics: diagnostics });
  }
  return error;
}
