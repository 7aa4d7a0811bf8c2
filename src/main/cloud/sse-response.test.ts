import { expect, test } from "vitest";
import { consumeSseResponse } from "./sse-response.ts";

const head = { schemaVersion: 2, requestId: "r" };
const block = (event: string, payload: object = {}) =>
  `event: ${event}\ndata: ${JSON.stringify({ ...head, ...payload })}\n\n`;
const selected = block("delivery.selected", { delivery: "insert" });
const result = block("result", { output: { kind: "text", delivery: "insert", content: "Hi" } });

/** One byte at a time: a block may be cut anywhere, also inside a character. */
function streamed(text: string): Response {
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      for (const byte of new TextEncoder().encode(text)) controller.enqueue(Uint8Array.of(byte));
      controller.close();
    },
  });
  return new Response(body);
}

test("hands on what is streamed, in order, across any cut", async () => {
  const seen: string[] = [];
  const text = `: hello\n\n${selected}${block("output.delta", { text: "Grüße " })}${result}`;
  const answer = await consumeSseResponse(streamed(text.replaceAll("\n", "\r\n")), {
    onOutputType: ({ delivery }) => void seen.push(delivery),
    onToken: ({ text: token }) => void seen.push(token),
  });
  expect([...seen, answer.output.content]).toEqual(["insert", "Grüße ", "Hi"]);
});

test.each([
  ["a stream cut before its result", selected, "finished without a completion payload"],
  ["broken JSON", "event: result\ndata: {\n\n", "invalid JSON for 'result'"],
  ["text before its delivery", block("output.delta", { text: "a" }), "before its delivery"],
  ["a changed delivery", selected + block("delivery.selected", { delivery: "display" }), "changed"],
  ["another request's event", selected + block("output.delta", { requestId: "s" }), "request ID"],
  [
    "a partial transcript after the final one",
    block("transcript.final", { text: "a" }) + block("transcript.partial", { text: "b" }),
    "after the final one",
  ],
  ["a result without its delivery", result, "before its delivery"],
  ["anything after the end", selected + result + selected, "after the terminal event"],
  ["an unknown event", block("surprise"), "unknown event"],
])("refuses %s", async (_name, text, message) => {
  await expect(consumeSseResponse(streamed(text))).rejects.toThrow(message);
});

test("carries the service's own reason", async () => {
  const error = { code: "quota_exhausted", message: "No words left.", retryAt: "2030-01-01" };
  const text = block("error", { error, transcript: { text: "so far" } });
  await expect(consumeSseResponse(streamed(text))).rejects.toMatchObject({
    ...error,
    transcript: "so far",
  });
});
