/*
 * Runs net against real HTTP servers on the loopback address and checks the order of its events,
 * its error texts and its time limit. Each test starts its servers with serve; tell drives one
 * request to its end and resolves with a flat list of what it emitted. The servers sit in one
 * shared list, which is emptied after each test.
 */
import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout as delay } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { afterEach, expect, test } from "vitest";
import { net } from "./net.ts";

const servers: Server[] = [];
afterEach(() => {
  // splice(0) empties the list as it hands out the servers, so the next test starts with none.
  // close alone would wait for answers that never end, so open connections are cut too.
  for (const server of servers.splice(0)) server.close().closeAllConnections();
});

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  servers.push(server);
  // Port 0 lets the system choose a free port, which address() knows only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** Sends it and answers what it told, in order; each redirect is answered as the test says. */
function tell(address: string, onRedirect: (request: ReturnType<typeof net.request>) => void) {
  const request = net.request({ url: address, redirect: "manual" });
  const told: unknown[] = [];
  request.on("redirect", (status, method, next) => {
    told.push([status, method, next.replace(address, "")]);
    onRedirect(request);
  });
  request.on("response", async (message) => {
    // Status and body are pushed together once the body has ended; a body that fails leaves its
    // error as the second entry.
    told.push(message.statusCode, await text(message).catch((error) => error));
  });
  request.on("error", (error) => told.push(error));
  request.end();
  return new Promise<unknown[]>((resolve) => {
    // The text of the body arrives through promises that may settle after "close", so one more
    // turn of the event loop lets them add their entry.
    request.on("close", () => setImmediate(() => resolve(told)));
  });
}

test("a redirect is told before it is followed, and only followed when told to", async () => {
  const address = await serve((request, response) => {
    if (request.url === "/end") response.end("arrived");
    else response.writeHead(302, { location: "/end" }).end();
  });
  expect(await tell(address, (request) => request.followRedirect())).toEqual([
    [302, "GET", "/end"],
    200,
    "arrived",
  ]);
  expect(await tell(address, () => {})).toEqual([
    [302, "GET", "/end"],
    new Error("Redirect was cancelled"),
  ]);
  expect(await tell(address, (request) => request.abort())).toEqual([[302, "GET", "/end"]]);
});

test("failures are the browser's texts, without a code", async () => {
  const cut = await serve((_, response) => {
    // 100 bytes are promised and 4 sent, so the client can tell that the answer was cut.
    response.writeHead(200, { "content-length": 100 });
    response.write("half", () => response.destroy());
  });
  const reset = await serve((request) => request.socket.resetAndDestroy());
  const closed = await serve(() => {});
  // The server started last is the one that pop takes, so its port now refuses connections.
  await new Promise((resolve) => servers.pop()?.close(resolve));

  // The cut answer yields 200, the body's error and the request's error; the filter drops the 200.
  const failures = [
    ...(await tell(cut, () => {})).filter((told) => told instanceof Error),
    ...(await tell(closed, () => {})),
    await net
      .fetch(cut)
      .then((response) => response.text())
      .catch((error) => error),
    await net.fetch(reset).catch((error) => error),
    await net.fetch("http://nowhere.invalid").catch((error) => error),
  ] as Error[];
  expect(failures.every((error) => !("code" in error))).toBe(true);
  expect(failures.map(({ message }) => message)).toEqual([
    "net::ERR_CONNECTION_CLOSED",
    "net::ERR_CONNECTION_CLOSED",
    "net::ERR_CONNECTION_REFUSED",
    "net::ERR_CONNECTION_CLOSED",
    "net::ERR_CONNECTION_RESET",
    "net::ERR_NAME_NOT_RESOLVED",
  ]);
});

test("a time limit holds while an answer comes, also when nobody else remembers it", async () => {
  setFlagsFromString("--expose-gc");
  // The flag takes effect in contexts made after it, so gc is taken from a new one.
  const collectGarbage = runInNewContext("gc") as () => void;
  const address = await serve((_, response) => {
    // The answer never ends by itself, so only the limit of 300 ms can finish the read. The
    // collections before it take about 200 ms.
    const pieces = setInterval(() => response.write("piece"), 20);
    response.once("close", () => clearInterval(pieces));
  });
  const read = async () => {
    const response = await net.fetch(address, { signal: AbortSignal.timeout(300) });
    return response.text();
  };
  const reading = read().catch((error: Error) => error.name);
  for (let round = 0; round < 10; round += 1) {
    await delay(20);
    collectGarbage();
  }
  expect(await reading).toBe("TimeoutError");
});
