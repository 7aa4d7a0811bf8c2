import type { LlmDiagnostics } from "./panel-messages.ts";

/** What stands in a request's diagnostics before anything is sent. */
export function createLlmDiagnostics(imageAttached: boolean): LlmDiagnostics {
  return {
    provider: "cloudflare",
    model: "",
    imageAttached,
    requestPayloadJson: null,
    responsePayloadJson: null,
    httpStatus: null,
    errorMessage: "",
  };
}
