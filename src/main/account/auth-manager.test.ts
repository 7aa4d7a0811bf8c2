import { existsSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import * as plainShell from "../../../dev/cloud/plain-shell.ts";
import { runtimePolicyFor, signInPageUser } from "../../../dev/cloud/plain-user.ts";
import { type DevCloud, startDevCloud } from "../../../dev/cloud/server.ts";
import type { PublicAuthState } from "../../shared/cloud/account.ts";
import { ACCOUNT_SERVICE_PATHS, SIGN_IN_QUERY } from "../../shared/cloud/protocol.ts";
import { type AuthManager, createAuthManager } from "./auth-manager.ts";

vi.mock("node:fs", async (load) => {
  const fs = await load<typeof import("node:fs")>();
  return { ...fs, rmSync: vi.fn(fs.rmSync) };
});
vi.mock("electron", () => import("../../../dev/cloud/plain-shell.ts"));

const sessionFile = path.join(plainShell.app.getPath(), "auth-session.bin");
let cloud: DevCloud;
let states: PublicAuthState[];

function startManager(): AuthManager {
  const onAuthStateChanged = (state: PublicAuthState) => void states.push(state);
  return createAuthManager({
    runtimePolicy: runtimePolicyFor(cloud),
    showMainWindow: () => {},
    onAuthStateChanged,
  });
}

beforeEach(async () => {
  cloud = await startDevCloud({ port: 0 });
  states = [];
  plainShell.safeStorage.isAvailable = true;
  plainShell.shell.browse = signInPageUser("Ann", "pro");
});
afterEach(() => cloud.stop());

describe("the account", () => {
  test("signs in through the browser, survives a restart, and signs out without the server", async () => {
    const signedIn = await startManager().signIn();
    expect(signedIn).toMatchObject({ isAuthenticated: true, displayName: "Ann", tier: "pro" });
    expect(signedIn.entitlements.meetingCloudAccess).toBe(true);
    expect(signedIn.account?.usage.cloudDictation.usedWords).toBe(0);

    const restarted = startManager();
    expect(restarted.loadPersistedSession().userId).toBe(signedIn.userId);
    expect(restarted.getCloudAuthHeaders()).toEqual({});
    const { authState } = await restarted.ensureFreshCloudAuth();
    expect(authState.tokenExpiresAt).not.toBeNull();
    const { Authorization = "" } = restarted.getCloudAuthHeaders();
    expect(Authorization).toMatch(/^Bearer /);

    const stored = plainShell.safeStorage.decryptString(readFileSync(sessionFile));
    expect(readFileSync(sessionFile, "latin1")).not.toContain("sessionToken");
    expect(stored).not.toContain(Authorization.slice("Bearer ".length));
    expect(JSON.stringify(states)).not.toContain(JSON.parse(stored).sessionToken);

    await cloud.stop();
    expect((await restarted.signOut()).isAuthenticated).toBe(false);
    expect(existsSync(sessionFile)).toBe(false);
    expect(startManager().loadPersistedSession().isAuthenticated).toBe(false);
  });

  async function redeemWithoutSecret(state: string): Promise<number> {
    const code = cloud.issueSignInCode(state, "Ann", "pro");
    const body = JSON.stringify({ code, state, secret: state });
    const url = cloud.authBaseUrl + ACCOUNT_SERVICE_PATHS.verifyCode;
    return (await fetch(url, { method: "POST", body })).status;
  }

  test("is nobody's who reads the browser's address and catches the code", async () => {
    const caught: number[] = [];
    plainShell.shell.browse = async (address) => {
      const state = new URL(address).searchParams.get(SIGN_IN_QUERY.state) ?? "";
      caught.push(await redeemWithoutSecret(state));
      await signInPageUser("Ann", "pro")(address);
    };
    const manager = startManager();
    expect(await manager.signIn()).toMatchObject({ isAuthenticated: true });
    expect(caught).toEqual([401]);
    await manager.signOut();
  });

  test("is also open to whoever went back to a version that has no secret", async () => {
    expect(await redeemWithoutSecret("random")).toBe(200);
  });

  test("keeps a plan that was bought after the sign-in", async () => {
    plainShell.shell.browse = signInPageUser("Ann", "free");
    const manager = startManager();
    await manager.signIn();
    cloud.script.boughtTier = "pro";
    await manager.refreshIfNeeded();
    const restarted = startManager();
    expect(restarted.loadPersistedSession().tier).toBe("pro");
    cloud.script.refuseNext({ path: "/v1/account", status: 503 });
    await restarted.refresh({ force: true });
    expect(startManager().loadPersistedSession().tier).toBe("pro");
    await Promise.all([manager.signOut(), restarted.signOut()]);
  });

  test("is not stored where the system cannot protect it", async () => {
    plainShell.safeStorage.isAvailable = false;
    await startManager().signIn();
    expect(existsSync(sessionFile)).toBe(false);
  });

  test("asks nobody for the keyring's password before somebody has signed in", () => {
    const ask = vi.spyOn(plainShell.safeStorage, "isEncryptionAvailable");
    expect(startManager().loadPersistedSession().isAuthenticated).toBe(false);
    expect(ask).not.toHaveBeenCalled();
  });

  test("renews its token before it ends, once for all who ask", async () => {
    cloud.script.apiTokenLifetimeMs = 4_000;
    const manager = startManager();
    await manager.signIn();
    const tokenRequests = () =>
      cloud.received.requests.filter((request) => request.path.endsWith("/api-token")).length;
    expect(tokenRequests()).toBe(1);

    const first = manager.getCloudAuthHeaders();
    await vi.waitFor(() => expect(manager.getCloudAuthHeaders()).not.toEqual(first), 3_900);
    expect(manager.getCloudAuthHeaders().Authorization).toBeTruthy();

    const before = tokenRequests();
    await Promise.all([manager.refresh({ force: true }), manager.refresh(), manager.refresh()]);
    expect(tokenRequests()).toBe(before + 1);
    await manager.signOut();
  });

  test("outlives a server failure, but not the end of its session", async () => {
    const manager = startManager();
    await manager.signIn();
    const path = "/api/auth/tovrin/api-token";

    // Whoever has a token can speak, whatever their name is by now.
    cloud.script.refuseNext({ path: "/api/auth/tovrin/session", status: 503 });
    expect(await manager.refresh({ force: true })).toMatchObject({ displayName: "Ann" });

    cloud.script.refuseNext({ path, status: 503, message: "Down for a moment." });
    await expect(manager.refresh({ force: true })).rejects.toThrow("Down for a moment.");
    expect(manager.getAuthState()).toMatchObject({
      isAuthenticated: true,
      lastRefreshError: "Down for a moment.",
      refreshInFlight: false,
    });

    cloud.script.refuseNext({ path, status: 401 });
    await expect(manager.refresh({ force: true })).rejects.toThrow();
    expect(states.at(-1)).toMatchObject({ isAuthenticated: false, userId: "" });
    await expect(manager.refresh()).rejects.toThrow("Not signed in. Sign in again.");
  });

  test("stays signed out when a refresh ends after the sign-out", async () => {
    const manager = startManager();
    await manager.signIn();
    const late = manager.refresh({ force: true }).catch(() => {});
    await manager.signOut();
    await late;
    expect(manager.getAuthState().isAuthenticated).toBe(false);
    expect(existsSync(sessionFile)).toBe(false);
  });

  test("signs out for good also while another program holds its file", async () => {
    const manager = startManager();
    await manager.signIn();
    vi.mocked(rmSync).mockImplementationOnce(() => {
      throw new Error("EBUSY");
    });
    expect((await manager.signOut()).isAuthenticated).toBe(false);
    expect(states.at(-1)?.isAuthenticated).toBe(false);
    expect(startManager().loadPersistedSession().isAuthenticated).toBe(false);
    const isRevoked = () => cloud.received.requests.some(({ path }) => path.endsWith("/sign-out"));
    await vi.waitFor(() => expect(isRevoked()).toBe(true));
  });
});
