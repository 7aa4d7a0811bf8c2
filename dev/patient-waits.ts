import { vi } from "vitest";

/** A test that waits goes on as soon as it can. This only ends one that waits in vain. */
const timeout = 15_000;

const { waitFor, waitUntil } = vi;
const patient = (options: number | { timeout?: number; interval?: number } = {}) =>
  typeof options === "number" ? options : { timeout, ...options };

// The default of one second is over before a busy machine has begun.
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));
