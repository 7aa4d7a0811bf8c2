import { CloudStreamError } from "../../shared/cloud/v2-stream-reader.ts";
import { formatUserFacingErrorText } from "../../shared/errors/user-facing-error.ts";
import { parseJsonSafe } from "../../shared/parse-json-safe.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { fieldsOf } from "../../shared/value-kinds.ts";

/** The service answered, and its answer was no. */
export class CloudRefusal extends Error {
  override readonly name = "CloudRefusal";
  readonly status: number;
  readonly code: string;
  readonly retryAt: string | null;
  /** What was understood before the refusal. */
  readonly transcript: string;
  /** The service's own explanation, made for people; empty when it gave none. */
  readonly explanation: string;
  /** What the service sent: its JSON, or else its text. */
  readonly body: unknown;

  constructor(status: number, text: string) {
    const json = parseJsonSafe(text);
    const { error, message, code, retryAt, transcript } = fieldsOf(json);
    const inner = fieldsOf(error);
    const explanation = trimmed(message) || trimmed(inner.message) || trimmed(error);
    // Never the page of a gateway: its words would be taken for the reason.
    super(explanation || `Cloudflare API error: ${status}`);
    this.explanation = explanation;
    this.status = status;
    this.code = trimmed(code) || trimmed(inner.code);
    this.retryAt = trimmed(retryAt) || trimmed(inner.retryAt) || null;
    this.transcript = trimmed(fieldsOf(transcript).text);
    this.body = json ?? (text ? { raw: text } : null);
  }
}

export async function refuseFailedResponse(response: Response): Promise<void> {
  if (!response.ok) throw new CloudRefusal(response.status, await response.text());
}

/** What the panel shows in place of an answer. */
export function explainMissingAnswer(error: unknown): string {
  if (error instanceof CloudRefusal && error.explanation) return error.explanation;
  if (error instanceof CloudStreamError) return error.message;
  return formatUserFacingErrorText(error, "copilot answer");
}
