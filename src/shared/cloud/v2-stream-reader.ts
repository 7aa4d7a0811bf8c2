import { isRecord } from "../value-kinds.ts";
import type { OutputDelivery, V2Result, V2StreamPayloads } from "./protocol.ts";

export type V2StreamHandlers = {
  onOutputType?: (payload: V2StreamPayloads["delivery.selected"]) => void;
  onToken?: (payload: V2StreamPayloads["output.delta"]) => void;
  onTranscript?: (
    event: "transcript.partial" | "transcript.final",
    payload: V2StreamPayloads["transcript.partial"],
  ) => void;
};

export class CloudStreamError extends Error {
  override readonly name = "CloudStreamError";
  readonly code: string;
  readonly retryAt: string | null;
  readonly transcript: string;

  constructor(message: string, code: string, retryAt: string | null, transcript: string) {
    super(message);
    this.code = code;
    this.retryAt = retryAt;
    this.transcript = transcript;
  }
}

/**
 * Holds a streamed answer to its order, whether it comes as an event stream or over a socket.
 * `accept` throws on the first event out of order and on an "error" event.
 */
export function createV2StreamReader(handlers: V2StreamHandlers) {
  let requestId: string | null = null;
  let delivery: OutputDelivery | null = null;
  let transcriptIsFinal = false;
  let result: V2Result | null = null;

  function accept(event: string, payload: unknown): void {
    if (!isRecord(payload)) throw new Error(`Streaming server sent an invalid '${event}' event.`);
    if (result) throw new Error("Streaming server sent data after the terminal event.");
    checkHead(payload);
    switch (event) {
      case "delivery.selected":
        selectDelivery(payload.delivery);
        handlers.onOutputType?.(payload as V2StreamPayloads["delivery.selected"]);
        return;
      case "output.delta":
        if (!delivery) throw new Error("Streaming server sent output before its delivery.");
        if (typeof payload.text !== "string") {
          throw new Error("Streaming server sent output without text.");
        }
        handlers.onToken?.(payload as V2StreamPayloads["output.delta"]);
        return;
      case "transcript.partial":
      case "transcript.final":
        if (event === "transcript.partial" && transcriptIsFinal) {
          throw new Error("Streaming server sent a partial transcript after the final one.");
        }
        transcriptIsFinal ||= event === "transcript.final";
        handlers.onTranscript?.(event, payload as V2StreamPayloads["transcript.partial"]);
        return;
      case "result":
        result = checkResult(payload);
        return;
      case "error":
        throw streamError(payload);
      default:
        throw new Error(`Streaming server sent an unknown event '${event}'.`);
    }
  }

  function checkHead(payload: Record<string, unknown>): void {
    if (payload.schemaVersion !== 2) {
      throw new Error("Streaming server used an unsupported schema version.");
    }
    if (typeof payload.requestId !== "string" || !payload.requestId) {
      throw new Error("Streaming server sent an event without a request ID.");
    }
    requestId ??= payload.requestId;
    if (payload.requestId !== requestId) {
      throw new Error("Streaming server changed the request ID.");
    }
  }

  function selectDelivery(value: unknown): void {
    if (value !== "insert" && value !== "display") {
      throw new Error("Streaming server selected an unknown delivery.");
    }
    if (delivery && delivery !== value) {
      throw new Error("Streaming server changed the delivery.");
    }
    delivery = value;
  }

  function checkResult(payload: Record<string, unknown>): V2Result {
    const { output } = payload;
    if (!isRecord(output)) throw new Error("Streaming result has no output.");
    if (!delivery) throw new Error("Streaming server sent a result before its delivery.");
    if (output.delivery !== delivery) {
      throw new Error("Streaming result does not match the selected delivery.");
    }
    return payload as V2Result;
  }

  return { accept, getResult: () => result };
}

function streamError(payload: Record<string, unknown>): CloudStreamError {
  const error = isRecord(payload.error) ? payload.error : {};
  const transcript = isRecord(payload.transcript) ? payload.transcript.text : "";
  return new CloudStreamError(
    textOr(error.message, "Streaming request failed."),
    textOr(error.code, "stream_failed"),
    textOr(error.retryAt, "") || null,
    textOr(transcript, ""),
  );
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === "string" && value ? value : fallback;
}
