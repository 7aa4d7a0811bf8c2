import type { Readable } from "node:stream";
import { LONGEST_ANSWER_BYTES } from "./cloud-fetch.ts";

const ANSWER_TIMEOUT_MS = 30_000;

type Ask = (
  options: unknown,
  cancellation: { cancel(): void },
  ...rest: unknown[]
) => Promise<unknown>;
type HandleResponse = (response: Readable, ...context: unknown[]) => void;

/**
 * The update client collects whatever its feed sends, and waits for it for ever: every later check
 * gets the same request. It reads the installer in another way.
 */
export function limitFeed(reader: { doApiRequest: Ask; handleResponse: HandleResponse }): void {
  const ask = reader.doApiRequest.bind(reader);
  reader.doApiRequest = (options, cancellation, ...rest) => {
    const timer = setTimeout(() => cancellation.cancel(), ANSWER_TIMEOUT_MS);
    return ask(options, cancellation, ...rest).finally(() => clearTimeout(timer));
  };
  const handleResponse = reader.handleResponse.bind(reader);
  reader.handleResponse = (response, ...context) => {
    let length = 0;
    response.on("data", (piece: string | Uint8Array) => {
      length += piece.length;
      if (length > LONGEST_ANSWER_BYTES) response.destroy(new Error("The feed is too long."));
    });
    // Of a 404 or a redirect the client reads no more, and takes no word that the rest didn't come.
    response.on("error", () => {});
    handleResponse(response, ...context);
  };
}
