import type { RootOptions } from "react-dom/client";
import type { RendererSurface } from "../../src/shared/ipc/surface-pages.ts";

const MAX_PLACES = 8;

/** Where it happened, without the messages: those can quote what the user said. */
function placesIn(stack: string): string[] {
  return [...stack.matchAll(/([\w.-]+\.js):(\d+):(\d+)/g)]
    .slice(0, MAX_PLACES)
    .map(([, file, line, column]) => `${file}:${line}:${column}`);
}

function reportCrash(surface: RendererSurface, kind: string, failure: unknown): void {
  const { name = "Error", stack = "" } = failure instanceof Error ? failure : {};
  console.error("[page-crash]", JSON.stringify({ surface, kind, name, at: placesIn(stack) }));
}

/**
 * Reports failures that nobody caught to the controller, which logs what its pages print. A page
 * has no connection of its own to send them over.
 */
export function startPageCrashReporting(surface: RendererSurface): void {
  const report = (kind: string, failure: unknown, event: Event) => {
    // The browser would print the message too, and the controller log it.
    if (!import.meta.env.DEV) event.preventDefault();
    reportCrash(surface, kind, failure);
  };
  addEventListener("error", (event) => report("error", event.error, event));
  addEventListener("unhandledrejection", (event) => report("rejection", event.reason, event));
}

/** For a page whose views are in nets: React itself prints what they catch, message and all. */
export const reportCaughtFailures = (surface: RendererSurface): RootOptions => ({
  onCaughtError: (failure) => reportCrash(surface, "view", failure),
});
