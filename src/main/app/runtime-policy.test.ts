/*
 * Checks which service addresses a run ends up with and how a foreign configuration is mended. The
 * module under test reads the packaging flag and the environment while it is being evaluated, so
 * each case sets both and then imports a fresh copy through `load`. The hooks around the cases
 * drop the cached module and the stubbed variables, which keeps one case from deciding the next.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";

/**
 * `vi.mock` is moved above the imports, so its factory can only use a value that `vi.hoisted` has
 * created by then. The spaces around the version show later that it is trimmed.
 */
const shell = vi.hoisted(() => ({ isPackaged: false, getVersion: () => " 1.2.3 " }));
vi.mock("electron", () => ({ app: shell }));

async function load(isPackaged: boolean, environment: Record<string, string> = {}) {
  // Flag and variables come before the import: set afterwards, they would change nothing, because
  // the addresses are constants by then.
  shell.isPackaged = isPackaged;
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  return import("./runtime-policy.ts");
}

// Without the reset, the import would return the module of the previous case, with its addresses.
beforeEach(() => vi.resetModules());
afterEach(() => vi.unstubAllEnvs());

describe("service addresses", () => {
  const elsewhere = {
    TOVRIN_CLOUD_BASE_URL: " http://127.0.0.1:5001// ",
    TOVRIN_WEB_BASE_URL: "http://127.0.0.1:5002",
    TOVRIN_AUTH_BASE_URL: "HTTP://127.0.0.1:5003/a/",
  };

  it("a packaged application cannot be pointed elsewhere", async () => {
    const { RUNTIME_POLICY } = await load(true, elsewhere);
    expect(JSON.stringify(RUNTIME_POLICY)).not.toMatch(/127\.0\.0\.1|localhost/);
  });

  // In the last row the ftp address is refused, so the web address falls back to the cloud
  // override on port 5001 and not to port 3000. Sign-in follows the same override, with its path
  // added.
  it.each([
    [
      {},
      "http://127.0.0.1:43170",
      "http://127.0.0.1:3000",
      "http://127.0.0.1:43170/api/auth/tovrin",
    ],
    [elsewhere, "http://127.0.0.1:5001", "http://127.0.0.1:5002", "HTTP://127.0.0.1:5003/a"],
    [
      { TOVRIN_CLOUD_BASE_URL: elsewhere.TOVRIN_CLOUD_BASE_URL, TOVRIN_WEB_BASE_URL: "ftp://x" },
      "http://127.0.0.1:5001",
      "http://127.0.0.1:5001",
      "http://127.0.0.1:5001/api/auth/tovrin",
    ],
  ])("a development run follows its environment %#", async (environment, cloud, web, auth) => {
    const { RUNTIME_POLICY: policy } = await load(false, environment);
    const { webBaseUrl, authBase } = policy.auth.tovauth;
    expect([policy.cloud.baseUrl, webBaseUrl, authBase]).toEqual([cloud, web, auth]);
  });
});

describe("normalizeAdminConfig", () => {
  it("mends paths and addresses and keeps only real entitlements", async () => {
    const { normalizeAdminConfig, DEFAULT_ADMIN_CONFIG } = await load(false);
    // The address " // " trims to nothing and gives way to the default, as does the blank path.
    // "v1/account" gains its leading slash, 0 and "yes" become booleans, and `other` and
    // `constructor` disappear because neither is a known key.
    const policy = normalizeAdminConfig({
      appVersion: "9",
      other: 1,
      cloud: { baseUrl: " // ", endpoints: { account: "v1/account", preferences: " " } },
      auth: {
        entitlementOverrides: { cloudAccess: 0, historyAccess: "yes", constructor: true },
      },
    });
    expect(policy).toStrictEqual({
      appVersion: "1.2.3",
      ...DEFAULT_ADMIN_CONFIG,
      auth: {
        ...DEFAULT_ADMIN_CONFIG.auth,
        entitlementOverrides: { cloudAccess: false, historyAccess: true },
      },
    });
  });

  it("hands out one policy that nobody can change", async () => {
    const { loadAdminConfig } = await load(false);
    const { config } = loadAdminConfig();
    expect(loadAdminConfig().config).toBe(config);
    // The assignment reaches two levels down, so freezing only the outer object would not make it
    // throw.
    expect(() => Object.assign(config.cloud.endpoints, { account: "/x" })).toThrow(TypeError);
  });
});
