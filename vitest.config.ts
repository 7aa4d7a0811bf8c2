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
        // Whole-program tests share one display and one microphone file: one at a time.
        test: {
          name: "e2e",
          include: ["tests/**/*.test.ts"],
          environment: "node",
          fileParallelism: false,
          testTimeout: 120_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
});
