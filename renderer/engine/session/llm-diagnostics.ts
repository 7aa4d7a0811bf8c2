/** What a request to the language model looked like, kept with its result or its failure. */
export interface LlmDiagnostics {
  provider: string;
  model: string;
  imageAttached: boolean;
  requestPayloadJson: string | null;
  responsePayloadJson: string | null;
  httpStatus: number | null;
  errorMessage: string;
}

export function withLlmDiagnostics<Failure>(error: Failure, diagnostics: LlmDiagnostics): Failure {
  if (typeof error === "object" && error !== null) {
    Object.assign(error, { llmDiagnostics: diagnostics });
  }
  return error;
}
