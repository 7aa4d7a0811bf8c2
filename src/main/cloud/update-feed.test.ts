import { createServer, type RequestOptions, request } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { HttpExecutor } from "builder-util-runtime";
import { expect, it, onTestFinished, vi } from "vitest";
import { limitFeed } from "./update-feed.ts";

vi.mock("electron", () => import("../../../dev/cloud/plain-shell.ts"));

let response = new Readable();

/** The update client's own, over Node in place of the desktop shell. */
class Reader extends HttpExecutor<ReturnType<typeof request>> {
  createRequest(options: RequestOptions, callback: (response: unknown) => void) {
    return request(options, (message) => {
      const { statusCode, headers } = message;
      // Node swallows the error of an answer that nobody listens to any more; the shell doesn't.
      response = Readable.from(message, { objectMode: false });
      callback(Object.assign(response, { statusCode, headers }));
    });
  }
}

it("reads a feed, and neither one that would fill the memory nor one that never ends", async () => {
  const asked = new Set<string | undefined>();
  const server = createServer(({ url }, answer) => {
    asked.add(url);
    if (url === "/silent") answer.write("version: 2\n");
    else if (url === "/missing") answer.writeHead(404).write("Not", () => answer.destroy());
    else answer.end("version: 2\n".repeat(url === "/endless" ? 5_000_000 : 1));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const reader = new Reader();
  limitFeed(reader as never);
  const read = (path: string) =>
    reader.request({ protocol: "http:", hostname: "127.0.0.1", port, path });
  expect(await read("/latest.yml")).toBe("version: 2\n");
  await expect(read("/endless")).rejects.toThrow("too long");
  await expect(read("/missing")).rejects.toThrow("404");
  // An error that nobody takes would end the run here, and in the application open its error box.
  await vi.waitFor(() => expect(response.closed).toBe(true));

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const silent = expect(read("/silent")).rejects.toThrow("cancelled");
  await vi.waitFor(() => expect(asked).toContain("/silent"));
  vi.advanceTimersByTime(30_000);
  await silent;
});
