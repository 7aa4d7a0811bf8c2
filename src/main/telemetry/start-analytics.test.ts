import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { startAnalytics } from "./start-analytics.ts";

const folder = mkdtempSync(path.join(tmpdir(), "tovrin-telemetry-"));
vi.mock("electron", () => ({
  app: { getPath: () => folder, getVersion: () => "1.0.0", getLocale: () => "en" },
}));
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

it("counts nothing, and keeps no files for it, without the address of a service", async () => {
  vi.stubEnv("TOVRIN_POSTHOG_API_KEY", "project");
  expect(startAnalytics(DEFAULT_CONFIG)).toBeNull();
  expect(readdirSync(folder)).toEqual([]);
  vi.stubEnv("TOVRIN_POSTHOG_HOST", "http://127.0.0.1:9");
  const analytics = startAnalytics(DEFAULT_CONFIG);
  expect(analytics?.isConfigured()).toBe(true);
  await analytics?.shutdown();
});
