import { SIGN_IN_QUERY } from "../../src/shared/cloud/protocol.ts";
import type { RuntimePolicy } from "../../src/shared/settings/runtime-policy.ts";
import { type DevCloud, SIGN_IN_PATH } from "./server.ts";

/** A policy under which the controller talks to this service alone. */
export function runtimePolicyFor(cloud: Pick<DevCloud, "baseUrl" | "authBaseUrl">): RuntimePolicy {
  return {
    appVersion: "1.2.3",
    cloud: {
      baseUrl: cloud.baseUrl,
      endpoints: {
        account: "/v1/account",
        preferences: "/v1/preferences",
        voiceLatency: "/v2/telemetry/voice-latency",
      },
    },
    auth: {
      tovauth: {
        webBaseUrl: cloud.baseUrl,
        desktopSignInPath: SIGN_IN_PATH,
        desktopCallbackPath: "/desktop-auth/v2/callback",
        authBase: cloud.authBaseUrl,
      },
      entitlementOverrides: {},
    },
  };
}

/** Fills in the sign-in page at the given address and follows it back, as a browser would. */
export function signInPageUser(name: string, tier: "free" | "pro") {
  return async (address: string): Promise<void> => {
    const query = new URL(address).searchParams;
    const state = query.get(SIGN_IN_QUERY.state) ?? "";
    const callback = query.get(SIGN_IN_QUERY.callback) ?? "";
    const body = new URLSearchParams({ state, callback, name, tier });
    await fetch(address, { method: "POST", body });
  };
}
