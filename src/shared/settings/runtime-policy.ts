export const ENTITLEMENT_NAMES = [
  "cloudAccess",
  "preferencesAccess",
  "copilotAccess",
  "historyAccess",
  "meetingAccess",
  "meetingCloudAccess",
] as const;

export type EntitlementName = (typeof ENTITLEMENT_NAMES)[number];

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
    entitlementOverrides: Partial<Record<EntitlementName, boolean>>;
  };
};
