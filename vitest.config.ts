import { defineConfig } from "vitest/config";

/** By default a wait is given up after one second, before a busy machine has begun. */
const PATIENT = {
  expect: { poll: { timeout: 15_000 } },
  setupFiles: ["dev/patient-waits.ts"],
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...PATIENT,
          name: "unit",
          include: ["{src,renderer,dev}/**/*.test.{ts,tsx}"],
          environment: "node",
          // Some start real programs, and the machine may be busy.
          testTimeout: 30_000,
        },
      },
      {
        test: {
          ...PATIENT,
          name: "e2e",
          include: ["tests/**/*.test.ts"],
          environment: "node",
          globalSetup: ["tests/harness/build-first.ts"],
          // Each test file has a display, a sound card and a service of its own, but the processor is
          // shared, and people speak in real time.
          maxWorkers: "40%",
          testTimeout: 300_000,
          hookTimeout: 300_000,
        },
      },
    ],
  },
});
