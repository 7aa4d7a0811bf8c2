import { createRequire } from "node:module";

/** Written beside this module by a build that has an analytics project. */
const BUILD_CONFIG = "./analytics-build-config.generated.json";
const DEFAULT_HOST = "https://analytics.tovrin.com";

interface BuildConfig {
  apiKey?: string;
  host?: string;
}

interface AnalyticsConfigOptions {
  isPackaged: boolean;
  env?: NodeJS.ProcessEnv;
  loadGenerated?: () => BuildConfig;
}

const trimmed = (value: unknown): string => (typeof value === "string" ? value.trim() : "");
const loadBuildConfig = (): BuildConfig => createRequire(import.meta.url)(BUILD_CONFIG);

/** Without a key nothing is ever recorded or sent. */
export function resolveAnalyticsConfig({
  isPackaged,
  env = process.env,
  loadGenerated = loadBuildConfig,
}: AnalyticsConfigOptions): { apiKey: string; host: string } {
  let build: BuildConfig = {};
  try {
    build = loadGenerated() ?? {};
  } catch {
    // A build without analytics has no such file.
  }
  const override = (name: string) => (isPackaged ? "" : trimmed(env[name]));
  return {
    apiKey: override("TOVRIN_POSTHOG_API_KEY") || trimmed(build.apiKey),
    host: override("TOVRIN_POSTHOG_HOST") || trimmed(build.host) || DEFAULT_HOST,
  };
}
