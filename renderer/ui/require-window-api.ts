import type { PageBridge } from "../../src/shared/ipc/page-bridge.ts";

/** Fails while the page loads, and not at its first request, when the bridge was never injected. */
export function requireWindowApi(): PageBridge {
  if (!globalThis.api) {
    throw new Error("The page bridge is not available. Check that it is injected into this page.");
  }
  return globalThis.api;
}
