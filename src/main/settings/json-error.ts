import { errorMessage } from "../../shared/errors/error-message.ts";

/** V8 quotes the text around the fault, and that text may be what somebody wrote about themselves. */
export function describeJsonError(error: unknown): string {
  const message = errorMessage(error);
  return message.replace(/, (?:\.\.\.)?"[\s\S]*is not valid JSON$/, "");
}
