import { buildApp } from "./build-app.ts";

/** Once for all test files, which would otherwise build over each other. */
export function setup(): void {
  buildApp();
}
