import type { Readable } from "node:stream";
import { LONGEST_ANSWER_BYTES } from "./cloud-fetch.ts";

type HandleResponse = (response: Readable, ...context: unknown[]) => void;

/** The update client collects whatever its feed sends. It reads the installer in another way. */
export function limitFeedLength(reader: { handleResponse: HandleResponse }): void {
  const handleResponse = reader.handleResponse.bind(reader);
  reader.handleResponse = (response, ...context) => {
    let length = 0;
    response.on("data", (piece: string | Uint8Array) => {
      length += piece.length;
      if (length > LONGEST_ANSWER_BYTES) response.destroy(new Error("The feed is too long."));
    });
    handleResponse(response, ...context);
  };
}
