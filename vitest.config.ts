import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: ["{src,renderer,dev}/**/*.test.{ts,tsx}"],
          environment: "node",
          setupFiles: ["dev/patient-waits.ts"],
          // Some start real programs, and the machine may be busy.
          testTimeout: 30_000,
        },
      },
      {
        test: {
          name: "e2e",
          include: ["tests/**/*.test.ts"],
          environment: "node",
          globalSetup: ["tests/harness/build-first.ts"],
          // Each test file has a display, a sound card and a service of its own, but the processor is
          // shared, and people speak in real time.
          maxWorkers: "40%",
          testTimeout: 120_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
});
