import { createRequire } from "node:module";
import { trimmed } from "../../shared/trimmed.ts";

/** Lies beside this module, and beside the built controller, when there is an analytics project. */
const BUILD_CONFIG = "./analytics-build-config.generated.json";

interface BuildConfig {
  apiKey?: string;
  host?: string;
}

const loadBuildConfig = (): BuildConfig => createRequire(import.meta.url)(BUILD_CONFIG);

/** Without a key and a host nothing is ever recorded or sent. */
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
    host: override("TOVRIN_POSTHOG_HOST") || trimmed(build.host),
  };
}
