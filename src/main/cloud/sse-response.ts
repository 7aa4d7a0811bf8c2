import type { V2Result } from "../../shared/cloud/protocol.ts";
import {
  createV2StreamReader,
  type V2StreamHandlers,
} from "../../shared/cloud/v2-stream-reader.ts";

const BLANK_LINE = /\r?\n\r?\n/;

/** Reads a streamed answer to its end and returns what its "result" event holds. */
export async function consumeSseResponse(
  response: Pick<Response, "body">,
  handlers: V2StreamHandlers = {},
): Promise<V2Result> {
  if (!response.body) throw new Error("Streaming response body is not available.");
  const answer = createV2StreamReader(handlers);
  let pending = "";
  const acceptBlocks = (blocks: string[]) => {
    for (const block of blocks) {
      const { event, data } = parseBlock(block);
      if (event && data) answer.accept(event, parseData(event, data));
    }
  };
  const decoder = new TextDecoder();
  for await (const chunk of response.body) {
    const blocks = (pending + decoder.decode(chunk, { stream: true })).split(BLANK_LINE);
    pending = blocks.pop() ?? "";
    acceptBlocks(blocks);
  }
  acceptBlocks([pending]);
  const result = answer.getResult();
  if (!result) throw new Error("Streaming response finished without a completion payload.");
  return result;
}

function parseBlock(block: string): { event: string; data: string } {
  let event = "";
  const data: string[] = [];
  if (block.startsWith(":")) return { event, data: "" };
  for (const line of block.split(/\r?\n/)) {
    if (line.startsWith("event:")) event = line.slice("event:".length).trim();
    if (line.startsWith("data:")) data.push(line.slice("data:".length).replace(/^ /, ""));
  }
  return { event, data: data.join("\n") };
}

function parseData(event: string, data: string): unknown {
  try {
    return JSON.parse(data);
  } catch {
    throw new Error(`Streaming server sent invalid JSON for '${event}'.`);
  }
}
