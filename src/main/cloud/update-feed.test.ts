import { createServer, type RequestOptions, request } from "node:http";
import type { AddressInfo } from "node:net";
import { HttpExecutor } from "builder-util-runtime";
import { expect, it, onTestFinished, vi } from "vitest";
import { limitFeed } from "./update-feed.ts";

vi.mock("electron", () => import("../../../dev/cloud/plain-shell.ts"));

/** The update client's own, over Node in place of the desktop shell. */
class Reader extends HttpExecutor<ReturnType<typeof request>> {
  createRequest(options: RequestOptions, callback: (response: unknown) => void) {
    return request(options, callback);
  }
}

it("reads a feed, and neither one that would fill the memory nor one that never ends", async () => {
  const asked = new Set<string | undefined>();
  const server = createServer(({ url }, response) => {
    asked.add(url);
    if (url === "/silent") response.write("version: 2\n");
    else response.end("version: 2\n".repeat(url === "/endless" ? 5_000_000 : 1));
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

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const silent = expect(read("/silent")).rejects.toThrow("cancelled");
  await vi.waitFor(() => expect(asked).toContain("/silent"));
  vi.advanceTimersByTime(30_000);
  await silent;
});
