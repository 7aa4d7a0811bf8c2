import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { app } from "electron";
import type { PublicAuthState } from "../../shared/cloud/account.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import { electronNetFetch } from "../cloud/cloud-fetch.ts";
import { shouldStartMinimizedAtLaunch } from "../settings/windows-startup.ts";
import { type AnalyticsClient, createAnalytics } from "./analytics-client.ts";
import { resolveAnalyticsConfig } from "./analytics-config.ts";
import { createInstallationIdStore } from "./installation-id.ts";
import { engineOf } from "./setting-changes.ts";

export function getAnalyticsPersonProperties(
  config: AppConfig,
  authState?: PublicAuthState,
): Record<string, string | boolean> {
  return {
    desktop_installed: true,
    desktop_version: app.getVersion(),
    desktop_engine: engineOf(config),
    ...(authState?.tier && { plan: authState.tier }),
  };
}

/** Null when this build has no analytics project, or when analytics cannot run here. */
export function startAnalytics(config: AppConfig): AnalyticsClient | null {
  try {
    const { apiKey, host } = resolveAnalyticsConfig({ isPackaged: app.isPackaged });
    if (!apiKey || !host) return null;
    const userDataPath = app.getPath("userData");
    const installationId = createInstallationIdStore(userDataPath);
    const isOptedOut = fs.existsSync(path.join(userDataPath, "analytics-opt-out"));
    const version = app.getVersion();
    const client = createAnalytics({
      apiKey,
      host,
      userDataPath,
      getInstallationId: installationId.get,
      fetchImpl: electronNetFetch,
      isAllowed: () => !isOptedOut,
      superProperties: {
        app: "tovrin_desktop",
        app_version: version,
        build_type: app.isPackaged ? "release" : "development",
        $os: process.platform === "win32" ? "Windows" : process.platform,
        $os_version: os.release(),
        arch: process.arch,
        locale: app.getLocale(),
      },
    });
    client.start({
      version,
      fromBackground: shouldStartMinimizedAtLaunch(config),
      personProperties: getAnalyticsPersonProperties(config),
    });
    return client;
  } catch (error) {
    console.warn("Analytics unavailable:", errorMessage(error));
    return null;
  }
}
