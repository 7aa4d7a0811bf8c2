import type { Entitlements } from "../cloud/account.ts";

/** Where the services are. Base addresses never end with "/", paths always begin with it. */
export type RuntimePolicy = {
  appVersion: string;
  cloud: {
    baseUrl: string;
    endpoints: { account: string; preferences: string; voiceLatency: string };
  };
  auth: {
    tovauth: {
      webBaseUrl: string;
      desktopSignInPath: string;
      desktopCallbackPath: string;
      authBase: string;
    };
    entitlementOverrides: Partial<Entitlements>;
  };
};
