import { createRequire } from "node:module";
import { trimmed } from "../../shared/trimmed.ts";

/** Written beside this module by a build that has an analytics project. */
const BUILD_CONFIG = "./analytics-build-config.generated.json";
const DEFAULT_HOST = "https://analytics.tovrin.com";

interface BuildConfig {
  apiKey?: string;
  host?: string;
}

const loadBuildConfig = (): BuildConfig => createRequire(import.meta.url)(BUILD_CONFIG);

/** Without a key nothing is ever recorded or sent. */
export function resolveAnalyticsConfig({ isPackaged }: { isPackaged: boolean }): {
  apiKey: string;
  host: string;
} {
  let build: BuildConfig = {};
  try {
    build = loadBuildConfig() ?? {};
  } catch {
    // A build without analytics has no such file.
  }
  const override = (name: string) => (isPackaged ? "" : trimmed(process.env[name]));
  return {
    apiKey: override("TOVRIN_POSTHOG_API_KEY") || trimmed(build.apiKey),
    host: override("TOVRIN_POSTHOG_HOST") || trimmed(build.host) || DEFAULT_HOST,
  };
}
