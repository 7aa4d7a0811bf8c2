/*
 * Runs the real Sentry client against a local HTTP server and checks the exact report that
 * arrives. A fake Electron shell stands in for both the module's import and the client's own
 * require, and it has to be in place before initMainSentry loads the client.
 */
import { createServer, request } from "node:http";
import { createRequire } from "node:module";
import type { AddressInfo } from "node:net";
import os from "node:os";
import { text } from "node:stream/consumers";
import { expect, it, vi } from "vitest";
import { initMainSentry } from "./crash-reports.ts";

/**
 * vi.mock is moved above the imports, so the object its factory returns has to be hoisted too.
 */
const shell = vi.hoisted(() => ({
  app: {
    isPackaged: true,
    getName: () => "Tovrin",
    getVersion: () => "1.2.3",
    getAppPath: () => "/app",
    getPath: (): string => "",
    isReady: () => false,
    whenReady: async () => {},
    on: () => {},
    once: () => {},
  },
  crashReporter: { start: vi.fn() },
  ipcMain: { on: () => {}, handle: () => {} },
  net: {},
}));
vi.mock("electron", () => shell);

it("sends where an error happened and nothing else, through the real client", async () => {
  const require = createRequire(import.meta.url);
  const shellPath = require.resolve("electron");
  // The client is loaded through require, which vi.mock does not reach, so the fake goes into
  // Node's module cache.
  require.cache[shellPath] = { exports: shell, loaded: true, id: shellPath } as NodeJS.Module;
  Object.defineProperty(process.versions, "electron", { value: "45.0.0" });
  shell.app.getPath = os.tmpdir;
  shell.net = { request };
  const received: string[] = [];
  const server = createServer(async (report, answer) => {
    received.push(await text(report));
    answer.end("{}");
  }).listen(0, "127.0.0.1");
  // The port is chosen by the system and can be read only once the server listens.
  await vi.waitUntil(() => server.listening);
  const { port } = server.address() as AddressInfo;
  vi.stubEnv("TOVRIN_SENTRY_DSN", `http://key@127.0.0.1:${port}/1`);

  expect(initMainSentry()).toBe(true);
  const client: typeof import("@sentry/electron/main") = require("@sentry/electron/main");
  client.captureException(new TypeError("my PIN is 4711"), { extra: { said: "4711" } });
  // Waits up to five seconds for the report to be delivered; received is read only afterwards.
  await client.close(5000);
  server.close();

  // An envelope is a header line, an item header and the item. An empty rest shows that nothing
  // else was sent.
  const [, type, event, ...more] = received.join("\n").split("\n");
  expect([type, more]).toEqual(['{"type":"event"}', []]);
  const { sdk: _sdk, ...fields } = JSON.parse(event ?? "");
  expect(fields).toEqual({
    event_id: expect.any(String),
    timestamp: expect.any(Number),
    level: "error",
    platform: "node",
    release: "Tovrin@1.2.3",
    environment: "production",
    exception: { values: [expect.objectContaining({ type: "TypeError" })] },
    tags: {
      app_version: "1.2.3",
      environment: "production",
      platform: process.platform,
      process: "main",
    },
  });
  // Searches the raw text, so it also covers the sdk field left out of the comparison above.
  expect(event).not.toContain("4711");
  expect(shell.crashReporter.start).not.toHaveBeenCalled();
});
