import tls from "node:tls";
import { expect, test, vi } from "vitest";
import { trustedRootsFor } from "./trusted-roots.ts";

test("secure sockets trust the system's roots, which are read for all of them together", () => {
  const read = vi.spyOn(tls, "getCACertificates");
  const { secureContext } = trustedRootsFor("https://cloud.example");
  expect(secureContext).toBeDefined();
  expect(read).toHaveBeenCalledWith("system");
  expect(trustedRootsFor("wss://cloud.example/live").secureContext).toBe(secureContext);
  expect(trustedRootsFor("ws://127.0.0.1:1")).toEqual({});
});
