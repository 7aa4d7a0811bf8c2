/*
 * Settles, while it is being loaded, which cloud, web and sign-in addresses the application talks
 * to. A packaged application takes them from its build; a development run takes them from
 * environment variables, then from local addresses. These become frozen defaults, which
 * `normalizeAdminConfig` merges with a given value and rebuilds field by field. The result for the
 * defaults alone is kept as the one policy that `loadAdminConfig` hands out. Since everything is
 * computed at import, a later change of the environment has no effect.
 */
import { app } from "electron";
import { ENTITLEMENT_KEYS } from "../../shared/cloud/account.ts";
import { CLOUD_PATHS, DEV_CLOUD_PORT } from "../../shared/cloud/protocol.ts";
import { normalizePathSegment, trimBaseAddress } from "../../shared/cloud/service-address.ts";
import { deepFreeze } from "../../shared/settings/deep-freeze.ts";
import type { RuntimePolicy } from "../../shared/settings/runtime-policy.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { fieldsOf } from "../../shared/value-kinds.ts";

const AUTH_PATH = "/api/auth/tovrin";
const DEV_CLOUD_ADDRESS = `http://127.0.0.1:${DEV_CLOUD_PORT}`;
const DEV_WEB_ADDRESS = "http://127.0.0.1:3000";

// Set when the application is built. Without a bundler there is no `import.meta.env`. The reserved
// names answer nobody: a build without addresses must not send tokens to a stranger's host.
const BUILD: Record<string, string | undefined> = import.meta.env ?? {};
/**
 * `||` instead of `??` lets a variable that is set but empty fall back to the reserved name too.
 */
const RELEASE = {
  cloud: BUILD.MAIN_VITE_CLOUD_BASE_URL || "https://cloud.tovrin.invalid",
  web: BUILD.MAIN_VITE_WEB_BASE_URL || "https://www.tovrin.invalid",
  auth: BUILD.MAIN_VITE_AUTH_BASE_URL || `https://account.tovrin.invalid${AUTH_PATH}`,
};

/** The product's web site, also in development: privacy and referral pages exist only there. */
export const PRODUCT_WEB_ORIGIN = new URL(RELEASE.web).origin;

function readDevOverride(name: string): string {
  const address = app.isPackaged ? "" : (process.env[name]?.trim() ?? "");
  return /^https?:\/\//i.test(address) ? trimBaseAddress(address) : "";
}

/** One variable points a development run at one service that plays all three parts. */
const devCloudOverride = readDevOverride("TOVRIN_CLOUD_BASE_URL");
/**
 * The override is also kept apart from this value, because the web address must know whether
 * somebody set it or whether it is only the local default.
 */
const devCloud = devCloudOverride || DEV_CLOUD_ADDRESS;

/**
 * A development run tries its own variable, then the cloud override, then port 3000. Using
 * `devCloud` here would send the web pages to the local cloud port when nothing is set.
 */
export const DEFAULT_AUTH_WEB_BASE_URL =
  readDevOverride("TOVRIN_WEB_BASE_URL") ||
  (app.isPackaged ? RELEASE.web : devCloudOverride || DEV_WEB_ADDRESS);

export const DEFAULT_AUTH_BASE_URL =
  readDevOverride("TOVRIN_AUTH_BASE_URL") || (app.isPackaged ? RELEASE.auth : devCloud + AUTH_PATH);

export const DEFAULT_ADMIN_CONFIG: Omit<RuntimePolicy, "appVersion"> = deepFreeze({
  cloud: {
    baseUrl: app.isPackaged ? RELEASE.cloud : devCloud,
    endpoints: {
      account: CLOUD_PATHS.account,
      preferences: CLOUD_PATHS.preferences,
      voiceLatency: CLOUD_PATHS.voiceLatency,
    },
  },
  auth: {
    tovauth: {
      webBaseUrl: DEFAULT_AUTH_WEB_BASE_URL,
      desktopSignInPath: "/desktop-auth/v2/sign-in",
      desktopCallbackPath: "/desktop-auth/v2/callback",
      authBase: DEFAULT_AUTH_BASE_URL,
    },
    entitlementOverrides: {},
  },
});

/**
 * Accepts a value of any shape. The result is built from named fields only, so unknown keys are
 * dropped, and the version comes from the application even when the value brings its own.
 */
export function normalizeAdminConfig(value: unknown): RuntimePolicy {
  const merged = fieldsOf(simplemerge(DEFAULT_ADMIN_CONFIG as unknown, fieldsOf(value)));
  const cloud = fieldsOf(merged.cloud);
  const endpoints = fieldsOf(cloud.endpoints);
  const auth = fieldsOf(merged.auth);
  const tovauth = fieldsOf(auth.tovauth);
  // Only own properties that are listed in `ENTITLEMENT_KEYS` are taken over, so an inherited name
  // cannot count as an override. A key that is absent stays absent, which differs from false: `{
  // cloudAccess: 0 }` becomes `{ cloudAccess: false }` and nothing more.
  const overrides = fieldsOf(auth.entitlementOverrides);
  const defaults = DEFAULT_ADMIN_CONFIG;
  const { account, preferences, voiceLatency } = defaults.cloud.endpoints;
  const { webBaseUrl, desktopSignInPath, desktopCallbackPath, authBase } = defaults.auth.tovauth;
  return {
    appVersion: app.getVersion().trim(),
    cloud: {
      baseUrl: trimBaseAddress(cloud.baseUrl) || defaults.cloud.baseUrl,
      endpoints: {
        account: normalizePathSegment(endpoints.account, account),
        preferences: normalizePathSegment(endpoints.preferences, preferences),
        voiceLatency: normalizePathSegment(endpoints.voiceLatency, voiceLatency),
      },
    },
    auth: {
      tovauth: {
        webBaseUrl: trimBaseAddress(tovauth.webBaseUrl) || webBaseUrl,
        desktopSignInPath: normalizePathSegment(tovauth.desktopSignInPath, desktopSignInPath),
        desktopCallbackPath: normalizePathSegment(tovauth.desktopCallbackPath, desktopCallbackPath),
        authBase: trimBaseAddress(tovauth.authBase) || authBase,
      },
      entitlementOverrides: Object.fromEntries(
        ENTITLEMENT_KEYS.filter((key) => Object.hasOwn(overrides, key)).map((key) => [
          key,
          Boolean(overrides[key]),
        ]),
      ),
    },
  };
}

/**
 * Even the defaults pass through the normalizer, because that is where the version is added.
 */
export const RUNTIME_POLICY = deepFreeze(normalizeAdminConfig(DEFAULT_ADMIN_CONFIG));

export type LoadedRuntimePolicy = { config: RuntimePolicy; configPath: null };

/**
 * Each call returns a new wrapper around the same frozen policy, so callers may compare `config`
 * by identity.
 */
export function loadAdminConfig(): LoadedRuntimePolicy {
  return { config: RUNTIME_POLICY, configPath: null };
}
